export interface OpeningRequest {
  readonly name: string
  /** The highest goes first; 0 unless given. */
  readonly bizLevel?: number
}

interface OpeningActions<Request> {
  open(request: Request): void
  close(name: string): void
  /** The user has opened something by himself, and is busy with it; `proceed` tells when that may be over. */
  isBusy?(): boolean
}

/** How long a booked place is kept. */
const BOOKING_MS = 2000

/**
 * Shows one dialog or guide after the other, so that a start doesn't pile them up. What is asked for in the same turn,
 * or while a place is booked, competes by its level.
 */
export class OpeningQueue<Request extends OpeningRequest> {
  private waiting: Request[] = []
  private booked: string[] = []
  private bookingTimer: ReturnType<typeof setTimeout> | undefined
  /** What the queue has opened and nobody has closed through it. */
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

  /** A request with this name will come soon, and those that are there wait for it. */
  book(name: string): void {
    this.booked.push(name)
    this.bookingTimer ??= setTimeout(() => this.openNext(), BOOKING_MS)
  }

  /** Without a name, what the queue has opened. */
  close(name = this.current?.name): void {
    if (name === undefined) return
    this.actions.close(name)
    if (name === this.current?.name) this.current = undefined
    this.proceed()
  }

  /** Something more urgent has opened past the queue: what is open here comes back after it. */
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
