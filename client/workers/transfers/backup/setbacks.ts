import { EUploadErrorCode } from '#shared/enumeration.ts'
import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'

const FIRST_WAIT_MS = 1000
const MOST_WAIT_MS = 5000
/** A service in trouble is asked less and less. */
const MOST_SERVICE_WAIT_MS = 120_000
const SPACE_WAIT_MS = 60_000
const MOST_SPACE_WAIT_MS = 600_000
/** A short break of the network is nobody's business. */
const QUIET_TRIES = 2

export const problem = (code: string, tips: string) => new BizError({ code, tips, level: EErrorLevel.Level1 })

const full = () => problem(String(EUploadErrorCode.NO_MORE_SPACE), '备份失败，空间不足')
const offline = () => problem('NET_ERROR', '网络异常，恢复后自动继续备份')
/** `code`: the database's. */
export const notStored = (code: unknown) =>
  problem('TASKS_NOT_STORED', code === 'SQLITE_FULL' ? '磁盘空间不足' : '本地无法写入文件')

interface SetbackHooks {
  /** It may go on. */
  retry(): void
  /** Once for each time of trouble. */
  tell(error: BizError): void
}

/** What stops all files of a folder for a while: no answer, or a full drive. Both are tried again with growing pauses. */
export class Setbacks {
  private readonly hooks: SetbackHooks
  private networkTimer: ReturnType<typeof setTimeout> | undefined
  private networkTries = 0
  private networkWait = 0
  private spaceTimer: ReturnType<typeof setTimeout> | undefined
  private spaceWait = 0
  /** A small file may still fit where the next big one is refused again. */
  private lastSpaceWait = 0

  constructor(hooks: SetbackHooks) {
    this.hooks = hooks
  }

  /** Nothing may begin now. */
  get isWaiting(): boolean {
    return this.networkTimer !== undefined || this.spaceTimer !== undefined
  }

  /** Others would only be refused, too: one file tries. */
  get isProbing(): boolean {
    return this.spaceWait > 0
  }

  /** The last file went through, or none was tried yet. */
  get isServiceWell(): boolean {
    return this.networkTries === 0
  }

  get error(): BizError | undefined {
    if (this.spaceWait > 0) return full()
    return this.networkTries > QUIET_TRIES ? offline() : undefined
  }

  noAnswer(error: BizError): void {
    if (this.networkTimer) return
    const most = error.status >= 500 ? MOST_SERVICE_WAIT_MS : MOST_WAIT_MS
    this.waitForNetwork(Math.min(2 * this.networkWait || FIRST_WAIT_MS, most))
    this.networkTries++
    console.log('[backup] no answer, next try in', this.networkWait, error.code, error.message)
    if (this.networkTries === QUIET_TRIES + 1) this.hooks.tell(offline())
  }

  /** A new file, or the user, doesn't wait for the end of a long pause. */
  hurry(): void {
    if (this.networkTimer && this.networkWait > MOST_WAIT_MS) this.waitForNetwork(MOST_WAIT_MS)
  }

  private waitForNetwork(wait: number): void {
    this.networkWait = wait
    clearTimeout(this.networkTimer)
    this.networkTimer = setTimeout(() => {
      this.networkTimer = undefined
      this.hooks.retry()
    }, wait)
  }

  noSpace(): void {
    if (this.lastSpaceWait === 0) this.hooks.tell(full())
    this.spaceWait = Math.min(2 * this.lastSpaceWait || SPACE_WAIT_MS, MOST_SPACE_WAIT_MS)
    this.lastSpaceWait = this.spaceWait
    clearTimeout(this.spaceTimer)
    this.spaceTimer = setTimeout(() => {
      this.spaceTimer = undefined
      this.hooks.retry()
    }, this.spaceWait)
  }

  /** All is in the drive, or the user wants to try: further trouble is news again. */
  forget(): void {
    this.end()
    this.lastSpaceWait = 0
  }

  /** A file went through. */
  end(): void {
    clearTimeout(this.networkTimer)
    clearTimeout(this.spaceTimer)
    this.networkTimer = undefined
    this.spaceTimer = undefined
    this.networkTries = 0
    this.networkWait = 0
    this.spaceWait = 0
  }
}
