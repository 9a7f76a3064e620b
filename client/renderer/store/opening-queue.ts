export interface OpeningRequest {
  readonly name: string
  /** The request with the highest level opens first; 0 by default. */
  readonly bizLevel?: number
}

interface OpeningActions<Request> {
  open(request: Request): void
  close(name: string): void
  /**
   * True while the user is busy with something that they have opened themselves. The queue then waits until `proceed`
   * is called.
   */
  isBusy?(): boolean
}

/** How long the queue waits for a request that was announced. */
const BOOKING_MS = 2000

/**
 * Shows dialogs or guides one after the other, so that they don't all open at the start. Of those that are waiting, the
 * one with the highest level opens first.
 */
export class OpeningQueue<Request extends OpeningRequest> {
  private waiting: Request[] = []
  private booked: string[] = []
  private bookingTimer: ReturnType<typeof setTimeout> | undefined
  /** The request that the queue has opened and not yet closed. */
  private current: Request | undefined
  private readonly actions: OpeningActions<Request>

  constructor(actions: OpeningActions<Request>) {
    this.actions = actions
  }

  push(request: Request): void {
    const level = request.bizLevel ?? 0
    const place = this.waiting.findIndex(({ bizLevel = 0 }) => bizLevel < level)
    this.waiting.splice(place < 0 ? this.waiting.length : place, 0, request)
    const booking = this.booked.indexOf(request.name)
    if (booking >= 0) this.booked.splice(booking, 1)
    setTimeout(() => {
      if (this.booked.length === 0) this.openNext()
    })
  }

  /** Announces a request that will come soon. The queue waits for it, and opens nothing else meanwhile. */
  book(name: string): void {
    this.booked.push(name)
    this.bookingTimer ??= setTimeout(() => this.openNext(), BOOKING_MS)
  }

  /** Closes the dialog or guide with this name. If no name is given, closes the one that the queue has opened. */
  close(name = this.current?.name): void {
    if (name === undefined) return
    this.actions.close(name)
    if (name === this.current?.name) this.current = undefined
    this.proceed()
  }

  /**
   * Call this when something more urgent was opened without the queue. The queue then closes what it has opened, and
   * opens it again afterwards.
   */
  giveWay(name: string): void {
    this.waiting = this.waiting.filter(request => request.name !== name)
    const { current } = this
    if (!current || current.name === name) return
    this.current = undefined
    this.waiting.unshift(current)
    this.actions.close(current.name)
  }

  proceed(): void {
    if (this.waiting.length > 0) this.openNext()
  }

  clear(): void {
    this.endBooking()
    this.waiting = []
    this.close()
  }

  private openNext(): void {
    this.endBooking()
    if (this.current || this.actions.isBusy?.()) return
    const next = this.waiting.shift()
    if (!next) return
    this.current = next
    this.actions.open(next)
  }

  private endBooking(): void {
    clearTimeout(this.bookingTimer)
    this.bookingTimer = undefined
    this.booked = []
  }
}
