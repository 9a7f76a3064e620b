import type { Clipboard } from '#shell/host'

/** Where windows look for links. */
const LENGTH = 3000
/** The program that owns the text may hang. */
const PATIENCE_MS = 2000

/** Tells that the copied text is another one; windows read it themselves. */
export class ClipboardWatcher {
  private readonly clipboard: Clipboard
  private readonly brocast: () => void
  private preText: string | undefined
  private off: (() => void) | undefined
  private reading = false
  private changed = false

  constructor(clipboard: Clipboard, brocast: () => void) {
    this.clipboard = clipboard
    this.brocast = brocast
  }

  start(): void {
    this.off ??= this.clipboard.onChange(() => void this.look())
    void this.look()
  }

  stop(): void {
    this.off?.()
    this.off = undefined
    this.preText = undefined
  }

  /** One read at a time: a change in the meantime is looked at afterwards. */
  private async look(): Promise<void> {
    this.changed = true
    if (this.reading) return
    this.reading = true
    while (this.changed && this.off) {
      this.changed = false
      const text = await this.readText()
      if (text === null || text === this.preText || !this.off) continue
      this.preText = text
      this.brocast()
    }
    this.reading = false
  }

  /** Null when it can't be had. */
  private async readText(): Promise<string | null> {
    const { promise: late, resolve } = Promise.withResolvers<null>()
    const timer = setTimeout(resolve, PATIENCE_MS, null)
    try {
      return await Promise.race([this.clipboard.readText(LENGTH), late])
    } catch {
      return null
    } finally {
      clearTimeout(timer)
    }
  }
}
