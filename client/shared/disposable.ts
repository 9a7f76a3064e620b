/** Keeps what an owner opened and closes it with the owner, last opened first. */
export class Disposable {
  private readonly closers = new Set<() => void>()
  private gone = false

  get disposed(): boolean {
    return this.gone
  }

  /** Closes at once when the owner is already gone. Returns what closes it earlier. */
  own(close: () => void): () => void {
    const once = () => {
      if (this.closers.delete(once)) close()
    }
    this.closers.add(once)
    if (this.gone) once()
    return once
  }

  /** Every closing function runs, also after one that throws; the first error is thrown at the end. */
  dispose(): void {
    this.gone = true
    const errors: unknown[] = []
    for (const close of [...this.closers].reverse()) {
      try {
        close()
      } catch (error) {
        errors.push(error)
      }
    }
    if (errors.length > 0) throw errors[0]
  }
}
