/** So long after a click the browser takes what a site does for the user's wish. */
const CLICK_MS = 5000
/** Wishes of a site arrive a little later than it had them. */
const DELAY_MS = 1000

/**
 * Whether the user himself has clicked in a foreign site: for the browser, code that is run there from outside is a click
 * as well. Of those on the buttons of its own player nobody hears, so without such code its word counts.
 */
export class Clicks {
  #clickedAt = Number.NEGATIVE_INFINITY
  #running = 0
  #ranAt = performance.now()

  note(): void {
    this.#clickedAt = performance.now()
  }

  async whileRunning<T>(code: Promise<T>): Promise<T> {
    this.#running++
    try {
      return await code
    } finally {
      this.#running--
      this.#ranAt = performance.now()
    }
  }

  get areGenuine(): boolean {
    const now = performance.now()
    if (now - this.#clickedAt < CLICK_MS) return true
    return this.#running === 0 && now - this.#ranAt > CLICK_MS + DELAY_MS
  }
}
