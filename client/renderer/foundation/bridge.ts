import type {
  AwaitedMethods,
  BridgeMethods,
  PageMessages,
  PushChannel,
  PushMessages,
  SqlCall,
  UserInfoRecord,
} from '#shared/bridge-methods.ts'
import { shell } from '#shell/page'

type Methods = BridgeMethods & AwaitedMethods
type Callback<C extends PushChannel> = (payload: PushMessages[C]) => void
type Listener<C extends PushChannel> = (event: { readonly channel: C }, payload: PushMessages[C]) => void

declare global {
  /** The signed-in user's record, once this page has asked for it. */
  var user: Record<string, unknown> | undefined
}

/** Asks the main process. Rejects with its error, also when nobody there answers the method. */
export async function invoke<M extends keyof Methods>(
  method: M,
  ...args: Parameters<Methods[M]>
): Promise<ReturnType<Methods[M]>> {
  const answer = await shell.call(method, ...args)
  if (method === 'user.getUserInfo' && globalThis.user === undefined) {
    console.log('invoke(user.getUserInfo) [更新用户数据]', Date.now(), answer?.userData?.uid)
    globalThis.user = answer?.userData
  }
  return answer
}

/** A one-way message to the main process; it arrives even when the page ends right after. */
export function send<C extends keyof PageMessages>(channel: C, payload: PageMessages[C]): void {
  shell.post(channel, payload)
}

const subscriptions = new Map<string, Map<unknown, () => void>>()

export function on<C extends PushChannel>(channel: C, listener: Listener<C>): void {
  const known = subscriptions.get(channel) ?? new Map<unknown, () => void>()
  subscriptions.set(channel, known)
  if (!known.has(listener))
    known.set(
      listener,
      shell.on(channel, payload => listener({ channel }, payload)),
    )
}

export function once<C extends PushChannel>(channel: C, listener: Listener<C>): void {
  const end = wrapEvent(channel, payload => {
    end()
    listener({ channel }, payload)
  })
}

/** Without a listener, all of the channel end, those of other modules too. */
export function off<C extends PushChannel>(channel: C, listener?: Listener<C>): void {
  const known = subscriptions.get(channel)
  for (const [entry, end] of known ?? []) {
    if (listener && entry !== listener) continue
    end()
    known!.delete(entry)
  }
}

/** Calls back with the payload alone; returns what ends it. */
export function wrapEvent<C extends PushChannel>(channel: C, callback: Callback<C>): () => void {
  const wrapper: Listener<C> = (_event, payload) => callback(payload)
  on(channel, wrapper)
  return () => off(channel, wrapper)
}

const event =
  <C extends PushChannel>(channel: C) =>
  (callback: Callback<C>) =>
    wrapEvent(channel, callback)

/** To windows by name, or to all. Whether it arrived is told to nobody. */
const relay =
  <C extends PushChannel>(channel: C, names?: readonly string[]) =>
  (payload: PushMessages[C]): void => {
    const sent = names
      ? invoke('sys.sendToWins', { names, channel, payload })
      : invoke('sys.broadcast', { channel, payload })
    sent.catch(() => {})
  }

const toMain = <C extends PushChannel>(channel: C) => relay(channel, ['main'])

const app = { getPath: (name: string) => invoke('app.getPath', name) }

export const bridge = {
  invoke,
  on: wrapEvent,
  wrapEvent,
  app,
  biz: {
    getAppInfo: () => invoke('biz.getAppInfo'),
    setMainProgress: (progress: { progress: number; option?: unknown }) =>
      invoke('biz.mainProgress', progress),
    focusMainWin: () => invoke('biz.focusMainWin'),
    reshowMainOrLoginWin: () => invoke('biz.reshowMainOrLoginWin'),
    updateUser: (user: UserInfoRecord) => invoke('biz.updateUserInfo', user),
  },
  sys: {
    getHighLoadStatus: () => invoke('sys.getHighLoadStatus'),
    onHighLoadStatusChange: event('sys:highLoadStatus:change'),
    onHighLoadStatusDebugLog: event('sys:highLoadStatus:debug:log'),
    onHighLoadStatusChangeDebugLog: event('sys:highLoadStatus:change:debug:log'),
  },
  updater: {
    getUpdaterInfo: () => invoke('updater.getUpdaterInfo'),
    tryCheckUpdates: () => invoke('updater.tryCheckUpdates'),
    downloadUpdate: () => invoke('updater.downloadUpdate'),
    quitAndInstall: () => invoke('updater.quitAndInstall'),
    init: (options: object) => invoke('updater.init', options),
    onUpdateState: event('updater:update-state'),
    onUpdateAvailable: event('updater:update-available'),
    onUpdateNotAvailable: event('updater:update-not-available'),
    onUpdateDownloaded: event('updater:update-downloaded'),
    onDownloadProgress: event('updater:download-progress'),
    onUpdateFinished: event('updater:update-finished'),
    onPreInstall: event('updater:pre-install'),
    onImprovePermission: event('updater:improve-permission'),
    onImprovePermissionRejected: event('updater:improve-permission-rejected'),
    onError: event('updater:error'),
    onQuitAndInstall: event('updater:quit-and-install'),
  },
  explorer: {
    openWindow: (request: object) => invoke('explorer.openWindow', request),
    getData: () => invoke('explorer.getData', { id: shell.windowId }),
    history: (request?: object) => invoke('explorer.history', { ...request, id: shell.windowId }),
    view: (request?: object) => invoke('explorer.view', { ...request, id: shell.windowId }),
  },
  view: {
    open: (name: string, options?: object) =>
      invoke('view.open', { name, windowId: shell.windowId, ...options }),
    openFile: (task: unknown) => invoke('view.openfile', { task }),
    enter: (request: object) => invoke('view.enter', request),
    close: () => invoke('view.close', { viewId: shell.viewId }),
    setBounds: async (bounds: PageMessages[`set-bounds-${number}`]) =>
      send(`set-bounds-${shell.viewId}`, bounds),
  },
  user: {
    /** Null when it can't be had. */
    getGlobalUserModel: () =>
      invoke('user.getUserData').catch(error => {
        console.error('[bridge > user.getUserData] fail!! ', error)
        return null
      }),
  },
  pryx: { onReportSysStats: event('pryx:sys:stats') },
  db: { sqlCall: (request: SqlCall) => invoke('db:sqlCall', request) },
  browser: {
    openRemoteUrl: toMain('browser:openRemoteUrl'),
    toTab: toMain('browser:toTab'),
    openNotifyTask: toMain('browser:openNotifyTask'),
    startUpload: toMain('browser:startUpload'),
    openShareListModal: toMain('browser:openShareListModal'),
    openBackupSniffingModal: toMain('browser:openBackupSniffingModal'),
    createBackupDir: toMain('browser:createBackupDir'),
    finishCreateBackupDir: relay('browser:finishCreateBackupDir'),
    removeSpecialBackupDir: toMain('browser:removeSpecialBackupDir'),
    finishRemoveSpecialBackupDir: relay('browser:finishRemoveSpecialBackupDir'),
    updateMainWindowSniffer: () => toMain('browser:updateMainWindowSniffer')(null),
    mainWindowShowMessage: toMain('browser:mainWindowShowMessage'),
  },
  floating: {
    changeShow: relay('floating:show-change', ['floating']),
    getTasks: () => toMain('floating:getTasks')(null),
    sendTasksFromMain: relay('floating:sendTasksFromMain', ['floating', 'floatingList']),
    showDraggin: relay('floating:dragging', ['floatingList']),
  },
}

/** For services that need nothing but calls and messages. */
export const bridgeApi = { app, invoke, send, on, once, off, wrapEvent }
