/** The word of a click may come a little later than what it asked for. */
const PATIENCE_MS = 1000

/**
 * Of windows, magnets and downloads a site may ask for one by itself; each further one needs a click or key in it, or it
 * could bury the user in them.
 */
export class OpeningRight {
  #rights = 1
  #wakes: (() => void)[] = []

  gesture(): void {
    this.#rights = 1
    for (const wake of this.#wakes.splice(0)) wake()
  }

  async take(): Promise<boolean> {
    if (this.#rights === 0) {
      await new Promise<void>(resolve => {
        this.#wakes.push(resolve)
        setTimeout(resolve, PATIENCE_MS)
      })
    }
    if (this.#rights === 0) return false
    this.#rights--
    return true
  }
}
