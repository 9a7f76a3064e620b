import type { SubWindowRequest } from '#shared/bridge-records.ts'
import { NotificationType } from '#shared/enumeration.ts'
import {
  type NotificationPayload,
  NotificationWindowSize,
  noticeSizeOf,
} from '#shared/notices/notification-payload.ts'
import type { Dialogs, ShellWindow } from '#shell/host'
import { log } from '../log/loggers.ts'
import { PageUrlMap } from '../windows/page-table.ts'
import type { WindowManager } from '../windows/window-manager.ts'

/** As pages ask for it, with the notice as start data. */
export interface NotificationRequest extends SubWindowRequest {
  readonly windowOptions: NonNullable<SubWindowRequest['windowOptions']> & {
    readonly initData: NotificationPayload
  }
}

/** Notices of which several are told in one window. */
const MERGEABLE_NOTIFICATION_TYPES: readonly NotificationType[] = [NotificationType.receivingFile]

/**
 * One notice at a time. Received files join those that are shown, or wait until another notice has closed; of the
 * others, one that comes meanwhile is not worth telling late.
 */
export class NotificationWindows {
  private readonly windowManager: WindowManager
  private showing: { readonly type: NotificationType; readonly window: ShellWindow } | undefined
  private notificationQueue: NotificationRequest[] = []
  private isAsking = false
  private unasked: NotificationRequest[] = []

  constructor(windowManager: WindowManager, dialogs: Pick<Dialogs, 'onAsking'>) {
    this.windowManager = windowManager
    dialogs.onAsking(isAsking => this.giveWay(isAsking).catch(error => log.error('[notice]', error)))
  }

  async open(request: NotificationRequest): Promise<void> {
    if (this.isAsking) {
      this.unasked.push(request)
      return
    }
    const { browserOptions, windowOptions } = request
    const { type } = windowOptions.initData
    const { win, firstOpen } = await this.windowManager.createSubWindow(
      PageUrlMap.notification,
      request.query,
      { skipTaskbar: true, shaped: true, ...browserOptions },
      windowOptions,
    )
    if (firstOpen) {
      this.follow(win, type)
      if (this.isAsking) await setSeen(win, false)
    } else if (MERGEABLE_NOTIFICATION_TYPES.includes(type)) {
      if (this.showing?.type === type) await this.merge(win, windowOptions.initData)
      else this.notificationQueue.push(request)
    }
  }

  /** What waits was meant for a user who has left. */
  forgetWaiting(): void {
    this.notificationQueue = []
    this.unasked = []
  }

  /** Where notices come, dialogs have their buttons. */
  private async giveWay(isAsking: boolean): Promise<void> {
    this.isAsking = isAsking
    if (this.showing) await setSeen(this.showing.window, !isAsking)
    if (this.isAsking) return
    const requests = this.unasked
    this.unasked = []
    for (const request of requests) await this.open(request)
  }

  private follow(window: ShellWindow, type: NotificationType): void {
    this.showing = { type, window }
    const end = () => {
      this.showing = undefined
      this.openWaiting().catch(error => log.error('[notice] what has waited can not be shown', error))
    }
    if (window.isDestroyed()) end()
    else window.once('closed', end)
  }

  /** The window grows from its lower right corner. */
  private async merge(window: ShellWindow, notice: NotificationPayload): Promise<void> {
    const windowSize = NotificationWindowSize.multiple
    const { x, y, width, height } = window.bounds()
    await window.setBounds({
      ...windowSize,
      x: x - (windowSize.width - width),
      y: y - (windowSize.height - height),
    })
    const shown = this.windowManager.initDataOf(window.id) as NotificationPayload
    this.windowManager.giveInitData(window, { ...withFilesOf([shown, notice]), windowSize })
  }

  /** All that have waited, in one. */
  private async openWaiting(): Promise<void> {
    const waiting = this.notificationQueue
    this.notificationQueue = []
    const newest = waiting.at(-1)
    if (!newest) return
    const notice = withFilesOf(waiting.map(({ windowOptions }) => windowOptions.initData))
    const windowSize = noticeSizeOf(notice)
    await this.open({
      ...newest,
      browserOptions: { ...newest.browserOptions, ...windowSize },
      windowOptions: { ...newest.windowOptions, initData: { ...notice, windowSize } },
    })
  }
}

/** Its time stands still while nobody can read it. */
async function setSeen(window: ShellWindow, isSeen: boolean): Promise<void> {
  window.send('sys:window:seen', isSeen)
  await window.setSeen(isSeen)
}

/** The newest notice, with the files of all. */
function withFilesOf(notices: readonly NotificationPayload[]): NotificationPayload {
  const newest = notices.at(-1)!
  const receivingFile = notices.flatMap(({ bizParams }) => bizParams?.receivingFile ?? [])
  return { ...newest, bizParams: { ...newest.bizParams, receivingFile } }
}
