import { backupModal } from '#shared/backup/trackers.ts'
import { NotificationType } from '#shared/enumeration.ts'
import { getReceivingFileIsMultiple, type ReceivingFileRecord } from '#shared/notices/notification-payload.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { openSources, type ReceivedFileEntry } from '../../api/received-files.ts'
import { bridge } from '../../foundation/bridge.ts'
import type { ShownNotice } from './notice-types.ts'

/** What the notification window shows: a notice and, if the notice is about received files, these files. */
export interface NoticeView {
  readonly notice: ShownNotice
  /** What other devices have sent while this window was open. Empty if the notice isn't about received files. */
  readonly records: readonly ReceivingFileRecord[]
  readonly entries: readonly ReceivedFileEntry[]
}

const SPOT = { c: 'function', d: 'messages' }

// Asks the main window to open what the desktop notification is about, such as a received file. The main window then
// closes the notification, unless `receivingFileIsCloseModal` is false.
const { openNotifyTask } = bridge.browser
const focusMain = () => void bridge.biz.focusMainWin().catch(() => {})

export function closeNotice(): void {
  bridge.invoke('sys.closeWindow', { name: 'notification' }).catch(() => {})
}

const SOURCES: Readonly<Partial<Record<NotificationType, string>>> = {
  speedupDownloadEndPrivilege: 'speedup_end',
  speedupDownloadHasPrivilege: 'speedup_available',
}

/** Runs the action of the first button. A double click on the notice does the same. */
export function confirmNotice({ notice, records, entries }: NoticeView): void {
  const { type, fid, bizParams } = notice
  const source = SOURCES[type]
  const isReceiving = type === NotificationType.receivingFile
  appQuenta.click('notice_tray_click', {
    ...SPOT,
    ...(source && { source }),
    ...(isReceiving && { open_source: openSources(records) }),
  })
  if (type === NotificationType.backupFinish) {
    const { backupSuccessNum: succ_file_num = 0, backupFailNum: fail_file_num = 0 } = notice
    const backup_type = bizParams?.backupType ?? ''
    backupModal.backupSuccessPopClick({ backup_type, succ_file_num, fail_file_num })
  }
  if (isReceiving) {
    openNotifyTask({
      type,
      fid,
      bizParams: { receivingFile: records },
      record: entries[0],
      receivingFileOperation: getReceivingFileIsMultiple(records) ? 'openAllFilePath' : 'preview',
    })
  } else openNotifyTask({ type, fid, bizParams })
  focusMain()
}

/** Runs the action of the second button. */
export function dismissNotice({ notice, records, entries }: NoticeView): void {
  const { type, fid, bizParams } = notice
  const isReceiving = type === NotificationType.receivingFile
  if (type === NotificationType.backupSniffer) {
    const source = 'local_sniffer_notice'
    bridge.browser.openBackupSniffingModal({ clientType: bizParams?.backupType, source })
    focusMain()
  } else if (isReceiving) {
    openNotifyTask({ type, fid, bizParams, record: entries[0], receivingFileOperation: 'openFile' })
    void bridge.biz.reshowMainOrLoginWin().catch(() => {})
  }
  appQuenta.click('notice_right_click', {
    ...SPOT,
    ...(isReceiving && { open_source: openSources(records) }),
  })
  closeNotice()
}

export function openReceivedFile({ notice, entries }: NoticeView, record: ReceivedFileEntry): void {
  const { type, bizParams } = notice
  appQuenta.click('news_open_file', {
    c: 'news',
    d: 'open_file',
    notice_type: 'desktop_notice',
    news_type: type,
  })
  openNotifyTask({
    type,
    record,
    bizParams,
    list: entries,
    receivingFileOperation: 'preview',
    receivingFileIsCloseModal: entries.length === 1,
  })
  focusMain()
}
