/**
 * The message about a click can arrive a little later than the site's request to open a window. So the request waits
 * this long.
 */
const PATIENCE_MS = 1000

/**
 * A site may open one thing by itself: a window or a magnet link. Everything else needs a click or key press in the
 * site. Otherwise the site could flood the user with windows.
 */
export class OpeningRight {
  private left: 'own' | 'clicked' | undefined
  /**
   * Set while the site wants to open a window, but must wait for a click of the user. Calling this function ends the
   * wait. Only one window may wait at a time, since each waiting window already takes up a process.
   */
  private wake: (() => void) | undefined

  /**
   * `isWanted`: whether the user has opened the site. A site that was opened without a click may open nothing by
   * itself. Otherwise such sites could open one another without end.
   */
  constructor(isWanted: boolean) {
    if (isWanted) this.left = 'own'
  }

  gesture(): void {
    this.left = 'clicked'
    this.wake?.()
  }

  /**
   * Finds out whether the site may open a window or link now. Returns "clicked" if the user has clicked in the site,
   * "own" if the site may open one thing without a click, and undefined if the site may open nothing. With
   * `clicked: true`, the site always needs a click.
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
