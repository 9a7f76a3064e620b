import {
  type OrderEvents,
  type OrderOption,
  OrderPoller,
  type OrderService,
  type PayCode,
} from './order-poller.ts'

/** The orders of one opening, one for each choice. Whoever returns to a choice finds its code again. */
export class PayTree {
  private readonly pollers = new Map<string, OrderPoller>()
  private readonly listeners = new Set<() => void>()
  private readonly service: OrderService
  private readonly events: OrderEvents

  constructor(service: OrderService, events: OrderEvents) {
    this.service = service
    this.events = events
  }

  /** `key` holds all that the code stands for, its price too. */
  select(key: string, option: OrderOption): void {
    this.leave()
    const poller = this.pollers.get(key) ?? new OrderPoller(option, this.service, this.events, this.tell)
    this.pollers.set(key, poller)
    poller.start()
  }

  /** Nothing is on the screen that could be paid. */
  leave(): void {
    for (const poller of this.pollers.values()) poller.leave()
  }

  clean(): void {
    for (const poller of this.pollers.values()) poller.stop()
    this.pollers.clear()
    this.tell()
  }

  getCode(key: string): PayCode | undefined {
    return this.pollers.get(key)?.code
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  private readonly tell = (): void => {
    for (const listener of this.listeners) listener()
  }
}
