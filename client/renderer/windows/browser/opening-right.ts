/** The word of a click may come a little later than what it asked for. */
const PATIENCE_MS = 1000

/**
 * A site may open one thing by itself: a window or a magnet. Each further one needs a click or key in the site, or it
 * could bury the user in them.
 */
export class OpeningRight {
  private left: 'own' | 'clicked' | undefined
  /** Lets the one go on that waits for a click. One is enough: each window that waits is a process. */
  private wake: (() => void) | undefined

  /** `isWanted`: the user has opened the site. What opens by itself opens nothing more, or that would never end. */
  constructor(isWanted: boolean) {
    if (isWanted) this.left = 'own'
  }

  gesture(): void {
    this.left = 'clicked'
    this.wake?.()
  }

  /** `clicked`: what it opens needs a click in any case. */
  async take({ clicked = false } = {}): Promise<'own' | 'clicked' | undefined> {
    const isEnough = () => this.left === 'clicked' || (this.left === 'own' && !clicked)
    if (!isEnough()) {
      if (this.wake) return undefined
      await new Promise<void>(resolve => {
        this.wake = resolve
        setTimeout(resolve, PATIENCE_MS)
      })
      this.wake = undefined
      if (!isEnough()) return undefined
    }
    const right = this.left
    this.left = undefined
    return right
  }
}
