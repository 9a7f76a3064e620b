import { ETaskNodeType, ETaskType } from '#shared/enumeration.ts'
import { sleep } from '#shared/sleep.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import type { TransferEvent, TransferUser } from '#shared/transfers/commands.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { DOWNLOAD_TYPES } from '#shared/transfers/task-tables.ts'
import { bridge } from '../../foundation/bridge.ts'
import { handleNeedRealName } from '../../foundation/real-name.ts'
import { fileListBus } from '../buses.ts'
import type { RootState, Store } from '../model.ts'
import { SESSION_ENDED } from '../user/user-session.ts'
import { askEngine } from './transfer-commands.ts'
import { addFinished, downloadNotifier, showFailures, uploadNotifier } from './transfer-notices.ts'

const RETRY_MS = 2000

/**
 * Listens to the transfer engine while a user is signed in, and keeps the lists of uploads and downloads up to date.
 */
class TransferLink {
  readonly opened: Promise<void>
  private readonly store: Store
  private readonly endings: (() => void)[]
  private isClosed = false
  /**
   * The events that come while all tasks are being requested. They are newer than the answer, so they are applied after
   * it.
   */
  private waiting: TransferEvent[] | undefined
  private user: TransferUser | undefined

  constructor(store: Store) {
    this.store = store
    this.endings = [
      bridge.on('transfer:event', event => {
        if (this.waiting && event.name === 'tasks') this.waiting.push(event)
        else this.receive(event)
      }),
      store.subscribe(state => this.sendUser(state)),
    ]
    this.opened = this.join()
  }

  close(): void {
    this.isClosed = true
    for (const end of this.endings) end()
  }

  private async join(): Promise<void> {
    if (this.waiting) return
    this.waiting = []
    const { uploadTask, downloadTask } = this.store.dispatch
    while (!this.isClosed) {
      try {
        const { upload, download } = await askEngine('join')
        if (this.isClosed) return
        uploadTask.setTasks(upload)
        downloadTask.setTasks(download)
        break
      } catch (error) {
        // The main process refuses this request until it knows which user is signed in. Without a network, that takes a
        // while, so try again.
        console.error('[transfers] the engine does not answer yet', error)
        await sleep(RETRY_MS)
      }
    }
    if (this.isClosed) return
    const heard = this.waiting
    this.waiting = undefined
    for (const event of heard) this.receive(event)
    this.user = undefined
    this.sendUser(this.store.getState())
  }

  private sendUser({ user, downloadTask }: RootState): void {
    const memberType = user.memberInfo?.member_type ?? 'NORMAL'
    const needReportFlow = downloadTask.downloadFlowSwitch
    const { spl } = downloadTask.privilege.fastDLQuota
    const { user: known, waiting, isClosed } = this
    if (waiting || isClosed) return
    if (known?.memberType === memberType && known.needReportFlow === needReportFlow && known.spl === spl)
      return
    this.user = { memberType, needReportFlow, spl }
    askEngine('setUser', this.user).catch(error => console.error('[transfers] setUser', error))
  }

  private receive(event: TransferEvent): void {
    const { uploadTask, downloadTask, user } = this.store.dispatch
    switch (event.name) {
      case 'tasks': {
        const model = event.kind === 'upload' ? uploadTask : downloadTask
        model.updateTasks(event)
        model.followFolder(event)
        return
      }
      case 'finish':
        this.finish(event.tasks)
        return
      case 'error':
        showFailures(this.store, event.tasks)
        // If some files of a folder have arrived, the lists of the drive must show them, although others have failed.
        notifyLists(event.tasks.filter(({ finishNum = 0 }) => finishNum > 0))
        return
      case 'update:flow':
        downloadTask.updateDownloadFlow(event.flow)
        downloadTask.noticeFlowIfNotVip(event.flow)
        downloadTask.noticeFlowOverIfNotVip(event.flow)
        return
      case 'sessionEnded':
        void user.logout(SESSION_ENDED)
        return
      case 'needRealName':
        handleNeedRealName(event.url, event.data)
        return
      case 'quenta':
        // Send these events to analytics in the background. Twenty at once would delay a frame.
        for (const { event: name, params, weak } of event.events) {
          const send = weak ? appQuenta.eventWeak : appQuenta.event
          void scheduler.postTask(() => send(name, params), { priority: 'background' })
        }
        return
      case 'restarted':
        void this.join()
        return
      case 'cloudNoSpace':
        // The drive is full, and the engine has paused all uploads. This needs no message, since the failed upload
        // shows the reason.
        return
    }
  }

  private finish(tasks: readonly TaskRecord[]): void {
    addFinished(tasks)
    // The last transfer may have ended before this event arrived, so check now whether a notice is due.
    const { uploadTask, downloadTask } = this.store.getState()
    uploadNotifier.updateStatus(uploadTask.tasks)
    downloadNotifier.updateStatus(downloadTask.tasks)
    notifyLists(tasks)
    const downloads = tasks.filter(
      ({ taskType, nodeType }) => DOWNLOAD_TYPES.includes(taskType) && nodeType === ETaskNodeType.FILE,
    )
    if (downloads.length > 0) {
      void this.store.dispatch.downloadTask.updateUploadTimes(downloads.map(({ fid }) => fid))
    }
  }
}

/** Informs the file lists that new files were uploaded to the drive. */
function notifyLists(tasks: readonly TaskRecord[]): void {
  const uploads = tasks.filter(({ taskType, pid }) => taskType === ETaskType.UPLOAD && !pid)
  if (uploads.length === 0) return
  fileListBus.emit(
    'UPLOAD_SUCCESS',
    uploads.map(task => ({ ...task, dirFid: task.dirFid ?? '0' })),
  )
}

let link: TransferLink | undefined

/** The models for uploads and for downloads call this at the sign-in. Resolves when all tasks are loaded. */
export function openTransfers(store: Store): Promise<void> {
  link ??= new TransferLink(store)
  return link.opened
}

/** Called when the user signs out. The main process stops the transfers, so this function doesn't need to. */
export function closeTransfers(): void {
  link?.close()
  link = undefined
  // Forget finished files that no notice has reported yet. Otherwise the next user would get this notice.
  uploadNotifier.clear()
  downloadNotifier.clear()
}
