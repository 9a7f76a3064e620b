/** The word of a click may come a little later than what it asked for. */
const PATIENCE_MS = 1000

/**
 * Of windows, magnets and downloads a site may ask for one by itself; each further one needs a click or key in it, or it
 * could bury the user in them.
 */
export class OpeningRight {
  #left: 'own' | 'clicked' | undefined
  /** Of the one that waits for a click. No second one could have the same, and each window that waits is a process. */
  #wake: (() => void) | undefined

  /** `isWanted`: the user has opened the site. What opens by itself opens nothing more, or that would never end. */
  constructor(isWanted: boolean) {
    if (isWanted) this.#left = 'own'
  }

  gesture(): void {
    this.#left = 'clicked'
    this.#wake?.()
  }

  async take(): Promise<'own' | 'clicked' | undefined> {
    if (!this.#left) {
      if (this.#wake) return undefined
      await new Promise<void>(resolve => {
        this.#wake = resolve
        setTimeout(resolve, PATIENCE_MS)
      })
      this.#wake = undefined
    }
    const right = this.#left
    this.#left = undefined
    return right
  }
}
