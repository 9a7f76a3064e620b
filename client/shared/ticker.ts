import { Emitter, type Listener } from './emitter.ts'

export interface TickerEvents {
  /** `snippet` is the time since the last tick, in ms. */
  tick: { now: number; snippet: number }
  /** Emitted about once a second. `timer` is the time since the last "timer" event, in ms. */
  timer: { now: number; timer: number }
}

const TICK_MS = 150
const TIMER_MS = 900

interface TickerOptions {
  /** Logs a warning if the time between two ticks is more than 20% longer than planned. */
  readonly warnWhenLate?: boolean
  readonly onListenerError?: (error: unknown) => void
}

/**
 * One clock for everything that a page or thread does regularly. It stands still while nobody listens, and a listener
 * that throws doesn't stop others.
 */
export class Ticker extends Emitter<TickerEvents> {
  private readonly warnWhenLate: boolean
  private clock: ReturnType<typeof setInterval> | undefined
  private lastTick = 0
  private gathered = 0

  constructor({ warnWhenLate = false, onListenerError }: TickerOptions = {}) {
    super(
      onListenerError ?? ((error, name) => console.error(`[ticker] a listener of "${name}" failed`, error)),
    )
    this.warnWhenLate = warnWhenLate
  }

  override on<E extends keyof TickerEvents>(name: E, listener: Listener<TickerEvents[E]>): this {
    super.on(name, listener)
    if (this.clock === undefined) {
      this.lastTick = performance.now()
      this.gathered = 0
      this.clock = setInterval(() => this.tick(), TICK_MS)
    }
    return this
  }

  override off<E extends keyof TickerEvents>(name: E, listener?: Listener<TickerEvents[E]>): this {
    super.off(name, listener)
    this.rest()
    return this
  }

  override clearAllListener(): this {
    super.clearAllListener()
    this.rest()
    return this
  }

  private rest(): void {
    if (this.listeners('tick').length > 0 || this.listeners('timer').length > 0) return
    clearInterval(this.clock)
    this.clock = undefined
  }

  private tick(): void {
    const now = Date.now()
    // Don't use the time of day here: if the user sets it back, the next "timer" event might not come for hours.
    const elapsed = performance.now()
    const snippet = Math.round(elapsed - this.lastTick)
    this.lastTick = elapsed
    if (this.warnWhenLate && snippet > TICK_MS * 1.2) {
      const late = snippet - TICK_MS
      console.warn('[ticker] 定时器执行时机晚20%+，期望[%d], 实际[%d], 差距: [%d]ms', TICK_MS, snippet, late)
    }
    this.gathered += snippet
    this.emit('tick', { now, snippet })
    if (this.gathered <= TIMER_MS) return
    const timer = this.gathered
    this.gathered = 0
    this.emit('timer', { now, timer })
  }
}

/** The clock of this page or thread. */
export const ticker = new Ticker()
