import type { BridgeChannel } from '#shared/bridge-messages.ts'
import type { EvokePayload } from '#shared/bridge-records.ts'
import type { DownloadInfo } from '#shared/transfers/commands.ts'
import { openPayPanel } from '../controls/members/open-pay-panel.ts'
import { bridge } from '../foundation/bridge.ts'
import { toast } from '../foundation/toast.ts'
import { loginBus } from '../store/buses.ts'
import { locateCloudFile, openCloudDir } from '../store/cloud-location.ts'
import { dispatch, store } from '../store/index.ts'
import { capabilities, contributed, type WindowCommand } from './capability.ts'
import { bizActions } from './commands/biz-actions.ts'
import { getFramePart } from './frame-parts.ts'
import { handleNoticeClick, type NoticeOpenRequest } from './notices/notice-click.ts'
import { gotoTransportTab, type TabRequest } from './notices/transport-tab.ts'
import { goToHash } from './routes/navigate.ts'
import { queueUploadModal, type UploadRequest } from './uploads/upload-requests.ts'

/** Files chosen together come one by one. */
const GATHER_MS = 200

/** What other windows, and the desktop, ask of this one. */
export function subscribeMainEvents(): void {
  bridge.on('browser:toTab', request => {
    const { hash } = request as TabRequest
    if (getFramePart('hasScreen')(hash.slice(1))) gotoTransportTab(request as TabRequest)
  })
  bridge.on('browser:openNotifyTask', notice => handleNoticeClick(notice as NoticeOpenRequest))
  bridge.on('browser:startUpload', request => queueUploadModal(request as UploadRequest))
  bridge.on('browser:openRemoteUrl', request => {
    bridge.invoke('sys.openUrlWindow', request as { url: string }).catch(error => console.error(error))
  })
  bridge.on('browser:mainWindowShowMessage', message => {
    const { type, msg } = message as { type?: string; msg?: string }
    if (msg && (type === 'error' || type === 'warning' || type === 'success')) toast[type](msg)
  })
  bridge.on('evokeApp:dispatch', runCommand)
  for (const { hears = {} } of capabilities()) {
    for (const [channel, listener] of Object.entries(hears)) {
      bridge.on(channel as BridgeChannel, listener as (payload: unknown) => unknown)
    }
  }
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void dispatch.tips.updateAllTips()
  })
  followUploadsOfTheDesktop()
}

/** By the name in it. */
export function runCommand(payload: EvokePayload): void {
  const all = { ...commands, ...contributed('commands') }
  const command = Object.hasOwn(all, String(payload['name'])) && all[String(payload['name'])]
  if (command)
    Promise.try(command, payload).catch(error => console.error('[command]', payload['name'], error))
  else console.warn('[handleEvokeAppDispatch] miss handle payload', payload)
}

function followUploadsOfTheDesktop(): void {
  let filePaths: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  function ask() {
    if (!store.getState().user.isLogin) return
    queueUploadModal({ isDefault: true, filePaths, source: 'upload_menu' })
    filePaths = []
  }
  bridge.on('system:activate', ({ options, values }) => {
    if (options['action'] !== 'upload' || !values[0]) return
    filePaths.push(values[0])
    clearTimeout(timer)
    timer = setTimeout(ask, GATHER_MS)
  })
  loginBus.on('login', ask)
}

function showDownloads(): void {
  dispatch.downloadTask.setActiveTab('running')
  goToHash('#/transport/download')
}

const pay: WindowCommand = ({ entry = 'homepage', hopeTab }) => openPayPanel({ entry, hopeTab })

/** By the name that the other window sends. */
const commands: Readonly<Record<string, WindowCommand>> = {
  hashchange: ({ hash }) => goToHash(hash),
  openPay: pay,
  openCapacity: pay,
  refreshUserInfo: () => dispatch.user.updateAllInfo(),
  download: request => bizActions.bizDownload(request as { infos: readonly DownloadInfo[] }),
  upload: ({ isDefault }) =>
    bizActions.bizUpload({
      pFid: '0',
      isDefault,
      source: 'function_guidance',
      folderConfig: { properties: ['multiSelections', 'showHiddenFiles', 'openFile'] },
    }),
  openWindow: ({ url }) => bridge.invoke('sys.openUrlWindow', { url }),
  async downloadPrivilege() {
    await dispatch.downloadTask.consumeDownloadCoupon()
    showDownloads()
  },
  downloadNoPrivilege({ entry = 'homepage' }) {
    openPayPanel({ entry })
    showDownloads()
  },
  openCloudFolder: ({ tasks, dirName }) => openCloudDir(tasks, dirName),
  openCloudFolderWithAnchor: ({ fid, dirFid, dirName }) => locateCloudFile({ fid, dirFid, dirName }),
}
