const EVERY_MS = 600_000

export interface Counts {
  readonly finished: number
  readonly failed: number
}

/** Counts what has come of a folder's files, and says when the user shall hear of it. */
export class FolderNotices {
  finished = 0
  failed = 0
  private readonly tell: (counts: Counts) => void
  private readonly isDone: () => boolean
  /** By a clock that nobody can set. */
  private toldAt = Number.NEGATIVE_INFINITY
  private timer: ReturnType<typeof setTimeout> | undefined

  /** `isDone`: nothing is left to be backed up. */
  constructor(tell: (counts: Counts) => void, isDone: () => boolean) {
    this.tell = tell
    this.isDone = isDone
  }

  /** The folder has come to rest with failures: each new one is told. */
  restWithFailures(): void {
    if (this.failed > 0) this.notify()
  }

  /** A program that saves every minute must not open a window each time. */
  restWhole(): void {
    this.failed = 0
    if (this.finished === 0 || this.timer) return
    const wait = this.toldAt + EVERY_MS - performance.now()
    if (wait <= 0) {
      this.notify()
      return
    }
    this.timer = setTimeout(() => {
      this.timer = undefined
      if (this.isDone()) this.notify()
    }, wait)
  }

  close(): void {
    clearTimeout(this.timer)
  }

  private notify(): void {
    const { finished, failed } = this
    this.finished = 0
    this.failed = 0
    if (finished > 0) this.toldAt = performance.now()
    this.tell({ finished, failed })
  }
}
