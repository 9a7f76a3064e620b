import { ETaskStatus, ETaskType, EUploadErrorCode } from '#shared/enumeration.ts'
import type { BizError } from '#shared/errors/biz-error.ts'
import { LEADS_OUT } from '../../leads-out.ts'
import type { TaskSource } from '../base-task.ts'
import { FILE_CHANGED } from '../bytes/types.ts'
import { codeOf, type TaskContext } from '../file-task.ts'
import type { StoredTask } from '../task-database.ts'
import type { PreUploadWish } from '../upload/upload-api.ts'
import { UploadFileTask } from '../upload/upload-file-task.ts'
import { type BackupPlace, judgeBackupFile, type Verdict } from './backup-api.ts'

/** What a file task needs of its folder. */
export interface BackupOwner {
  readonly place: BackupPlace
  /** The service's folders may be others by now. */
  learnFolders(verdict: Verdict): void
  saveFile(task: BackupFileTask): Promise<void>
  /** It has stopped without a failure of its own, and waits for its next turn. */
  putBack(task: BackupFileTask, why: Interruption, error: BizError): void
  /** Of all big files only one is hashed at a time. Resolves with what lets the next one in. */
  waitForTurn(signal: AbortSignal): Promise<() => void>
  readonly fileLimitTip: string
  readonly isServiceWell: boolean
}

export type Interruption =
  /** No answer came. */
  | 'network'
  /** It was written to meanwhile. */
  | 'changed'
  | 'gone'
  /** The drive is full. */
  | 'space'
  /** The service doesn't know the folder any more. */
  | 'forgotten'
  /** Begins anew at once. */
  | 'afresh'

const FOLDER_UNKNOWN = 14013
const TASK_UNKNOWN = 14004
/** The copy in the drive was deleted since it was asked for. */
const ORIGIN_GONE = 14006
const SESSION_OVER = 31001
/** A new beginning may mend why the service says no. */
const MOST_TRIES = 3
const DISK_CODES: readonly unknown[] = [
  'EBUSY',
  'EPERM',
  'EACCES',
  'EISDIR',
  'EIO',
  'ELOOP',
  'ENAMETOOLONG',
  'UNKNOWN',
]

/** Brings one file of a backed-up folder into the drive, as a new version where it was there before. */
export class BackupFileTask extends UploadFileTask {
  backupRecordId: string
  /** "touch": size and time are those of the file in the drive, but its content may be another one. */
  op: 'add' | 'change' | 'touch'
  /** Since it last got through to the end, well or not. */
  refusals: number
  private readonly owner: BackupOwner
  private endTurn = () => {}
  // A file that is being written begins again when it has come to rest.
  protected override readonly mostChanges = 0

  constructor(record: TaskSource, context: TaskContext, owner: BackupOwner) {
    super(record, context)
    this.taskType = ETaskType.BACKUP
    this.owner = owner
    this.backupRecordId = record['backupRecordId'] || ''
    this.op = record['op'] ?? 'add'
    this.refusals = record['refusals'] ?? 0
  }

  override async running(): Promise<void> {
    if (!this.bigFile) return super.running()
    this.setStatus(ETaskStatus.RUNNING)
    const turn = new AbortController()
    const leave = () => turn.abort()
    this.on('stage', leave)
    const endTurn = await this.owner.waitForTurn(turn.signal)
    this.off('stage', leave)
    this.endTurn = endTurn
    try {
      if (!turn.signal.aborted) await super.running()
    } finally {
      endTurn()
    }
  }

  protected override afterHashing(): void {
    this.endTurn()
  }

  protected override async isKept(signal: AbortSignal): Promise<boolean> {
    const [error, verdict] = await judgeBackupFile(this.descriptor(), this.owner.place)
    if (signal.aborted) return false
    if (error) throw error
    this.owner.learnFolders(verdict)
    this.dirFid = this.owner.place.fid
    this.backupRecordId = verdict.recordId
    this.originFid = verdict.fid
    this.fid = verdict.fid
    // The service goes by size and time.
    return verdict.backupStatus === 1 && this.op !== 'touch'
  }

  protected override async learnOrigin(signal: AbortSignal): Promise<boolean> {
    const hasArrived = await super.learnOrigin(signal)
    if (hasArrived) this.op = 'touch'
    return hasArrived
  }

  /** Whoever follows the folder tells of each change, and the file gets its next turn. */
  protected override async checkHeld(): Promise<void> {}

  protected override wish(repeated: boolean, signal: AbortSignal): PreUploadWish {
    const wish = super.wish(repeated, signal)
    const extra = { ...wish.extra, backup_record_id: this.backupRecordId }
    this.dirFid = this.owner.place.fid
    return { ...wish, dirFid: this.dirFid, reuse: true, extra, params: { mi: '' } }
  }

  /** Most of them are in the drive already, and need no hashes. */
  override lookAhead(): void {}

  protected override save(): Promise<void> {
    return this.owner.saveFile(this)
  }

  protected override analysisError(error: BizError): void {
    const why = this.interruptionOf(error)
    if (why) {
      this.cancel()
      this.owner.putBack(this, why, error)
      return
    }
    if (error.code === EUploadErrorCode.UPLOAD_FILE_TOO_LARGE) {
      error.tips = this.owner.fileLimitTip
      this.context.tell({ name: 'backupQuota', code: error.code })
    }
    super.analysisError(error)
  }

  private interruptionOf(error: BizError): Interruption | undefined {
    const code = codeOf(error)
    if (error.code === FILE_CHANGED) return 'changed'
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === LEADS_OUT) return 'gone'
    if (DISK_CODES.includes(code)) return undefined
    if (error.code === EUploadErrorCode.NO_MORE_SPACE) return 'space'
    if (error.code === SESSION_OVER) return 'network'
    // Where others go through meanwhile, the trouble is this file's own.
    if (error.status >= 500) return this.owner.isServiceWell ? this.refused('network') : 'network'
    if (error.code === FOLDER_UNKNOWN) return this.refused('forgotten')
    if (error.code === TASK_UNKNOWN || error.code === ORIGIN_GONE) return this.refused('afresh')
    if (typeof error.code === 'number') return undefined
    if (!(error.status >= 400)) return 'network'
    // The next try announces a small file anew.
    this.failTimes++
    return this.refused('network')
  }

  /** What is refused again and again would be sent again and again. */
  private refused(why: Interruption): Interruption | undefined {
    if (++this.refusals < MOST_TRIES) return why
    this.refusals = 0
    return undefined
  }

  override serialize(): StoredTask {
    const { ino, backupRecordId, op, failTimes, refusals } = this
    return { ...super.serialize(), ino, backupRecordId, op, failTimes, refusals }
  }
}
