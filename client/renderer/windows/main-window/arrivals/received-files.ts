import { NotificationType } from '#shared/enumeration.ts'
import { getReceivingFileFidList, type ReceivingFileRecord } from '#shared/notices/notification-payload.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import {
  deviceNames,
  fetchFidListData,
  newestFirst,
  openSources,
  type ReceivedFileEntry,
} from '../../../api/received-files.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { showDesktopNotification } from '../notices/show-desktop-notification.ts'

export interface ReceivedFiles {
  /** The newest of them, at most four. */
  readonly receivingFile: readonly ReceivedFileEntry[]
  readonly fileCount: number
  readonly deviceName: string
}

const REMEMBERED = 10
const groupOf = ({ extra }: ReceivingFileRecord) => (extra as { group_id?: string } | undefined)?.group_id

/**
 * What other devices of the user have sent: told on the desktop at once, and gathered in one dialog until he closes it.
 * While it fades out further files wait, and those of a sending that he has seen are dropped.
 */
export class ReceivedFilesQueue {
  private readonly open: (files: ReceivedFiles) => void
  private pending: ReceivingFileRecord[] = []
  private isTelling = false
  private shown: ReceivingFileRecord[] = []
  private held: ReceivingFileRecord[] = []
  private isClosing = false
  private isReported = false
  private closedGroups: string[] = []

  constructor(open: (files: ReceivedFiles) => void) {
    this.open = open
  }

  /** For analytics. */
  get openSource(): string {
    return openSources(this.shown)
  }

  add(record: ReceivingFileRecord): void {
    this.pending.push(record)
    if (this.isTelling) return
    this.isTelling = true
    // A hundred photos come one by one.
    queueMicrotask(() => void this.tell())
  }

  private async tell(): Promise<void> {
    try {
      while (this.pending.length > 0) {
        const records = this.pending.splice(0)
        showDesktopNotification({
          type: NotificationType.receivingFile,
          bizParams: { receivingFile: records },
        })
        await this.show(records)
      }
    } finally {
      // Else a single odd one would be the last of which the user hears.
      this.isTelling = false
    }
  }

  private async show(records: readonly ReceivingFileRecord[]): Promise<void> {
    // While the window is minimised, a notice on the desktop tells of them.
    if (await bridge.invoke('app.getIsMinimized').catch(() => false)) return
    if (this.isClosing) {
      this.held.push(...records)
      return
    }
    this.shown = newestFirst([...this.shown, ...records])
    const receivingFile = await fetchFidListData(this.shown)
    if (receivingFile.length === 0 || this.isClosing) return
    const open_source = this.openSource
    if (!this.isReported)
      appQuenta.exposure('position_docfile_show', { c: 'function', d: 'position', open_source })
    this.isReported = true
    const fileCount = getReceivingFileFidList(this.shown).length
    this.open({ receivingFile, fileCount, deviceName: deviceNames(this.shown) })
  }

  /** The user has closed the dialog. */
  end(): void {
    const groups = this.shown.map(groupOf).filter(group => group !== undefined)
    this.closedGroups = [...new Set([...this.closedGroups, ...groups])].slice(-REMEMBERED)
    this.shown = []
    this.isReported = false
    this.isClosing = true
  }

  /** It is no longer to be seen. */
  release(): void {
    this.isClosing = false
    const wanted = this.held.splice(0).filter(record => !this.closedGroups.includes(groupOf(record) ?? ''))
    if (wanted.length > 0) void this.show(wanted)
  }

  /** The next user has files of his own. */
  clear(): void {
    this.pending = []
    this.shown = []
    this.held = []
    this.isClosing = false
    this.isReported = false
  }
}
