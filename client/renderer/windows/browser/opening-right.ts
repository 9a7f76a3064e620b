/**
 * The message about a click can arrive a little later than the site's request to open a window. So the request waits
 * this long.
 */
const PATIENCE_MS = 1000

/**
 * A site may open one window or magnet link by itself. Each further one needs a click or key press, so that the site
 * can't flood the user with windows.
 */
export class OpeningRight {
  private left: 'own' | 'clicked' | undefined
  /** Ends the wait of a request to open a window. Only one request may wait, since each one takes up a process. */
  private wake: (() => void) | undefined

  /**
   * `isWanted`: whether the user has opened the site. If not, the site needs a click to open anything. Otherwise sites
   * could open one another without end.
   */
  constructor(isWanted: boolean) {
    if (isWanted) this.left = 'own'
  }

  gesture(): void {
    this.left = 'clicked'
    this.wake?.()
  }

  /**
   * Returns "clicked" if a click allows the site to open a window or link, and "own" if the site may open it by itself.
   * If the parameter `clicked` is true, a click is necessary.
   */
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
