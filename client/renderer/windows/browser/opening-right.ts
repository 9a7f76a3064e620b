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
  /** Lets the request that waits for a click continue. Only one request may wait, since each one takes up a process. */
  private wake: (() => void) | undefined

  /**
   * `isWanted`: whether the user has opened this site. Only such sites may open a window without a click. This stops
   * sites from opening one another without end.
   */
  constructor(isWanted: boolean) {
    if (isWanted) this.left = 'own'
  }

  gesture(): void {
    this.left = 'clicked'
    this.wake?.()
  }

  /**
   * Returns why the site may open a window or link: "clicked" after a click, "own" without a click. Returns undefined
   * if it may not. If `clicked` is true, only a click counts.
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
