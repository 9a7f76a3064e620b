const INTERVAL_MS = 50

/** Adds up counts that come from several threads, and passes them on now and then. */
export class Gatherer {
  private readonly pass: (sum: number) => void
  private sum = 0
  private last = 0

  constructor(pass: (sum: number) => void) {
    this.pass = pass
  }

  add(count: number): void {
    this.sum += count
    if (performance.now() - this.last >= INTERVAL_MS) this.flush()
  }

  flush(): void {
    if (this.sum === 0) return
    const { sum } = this
    this.sum = 0
    this.last = performance.now()
    this.pass(sum)
  }
}
