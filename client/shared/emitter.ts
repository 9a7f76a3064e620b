export type Listener<Payload> = (payload: Payload) => void

type PayloadArgs<Payload> = undefined extends Payload ? [payload?: Payload] : [payload: Payload]

/**
 * Events by name, one payload each. `on` and `off` can be chained; `listen` returns what takes the listener off.
 * A listener that throws stops the emit it is called in, unless the owner gave `onListenerError`.
 */
export class Emitter<Events extends object = Record<string, any>> {
  // Lists are replaced, never changed: an emit under way keeps the one it started with.
  private readonly lists = new Map<keyof Events, readonly Listener<any>[]>()
  private readonly onListenerError: ((error: unknown, name: keyof Events) => void) | undefined

  constructor(onListenerError?: (error: unknown, name: keyof Events) => void) {
    this.onListenerError = onListenerError
  }

  /** A listener stands at most once in the list of an event. */
  on<E extends keyof Events>(name: E, listener: Listener<Events[E]>): this {
    const list = this.listeners(name)
    if (!list.includes(listener)) this.lists.set(name, [...list, listener])
    return this
  }

  /** Without a listener, all of the event are taken off. */
  off<E extends keyof Events>(name: E, listener?: Listener<Events[E]>): this {
    if (!this.lists.has(name)) return this
    const rest = listener ? this.listeners(name).filter(entry => entry !== listener) : []
    if (rest.length > 0) this.lists.set(name, rest)
    else this.lists.delete(name)
    return this
  }

  /** Stands in the list under a wrapper, so `off` with this listener does not cancel it. */
  once<E extends keyof Events>(name: E, listener: Listener<Events[E]>): this {
    const wrapper = (payload: Events[E]) => {
      listener.call(this, payload)
      this.off(name, wrapper)
    }
    return this.on(name, wrapper)
  }

  listen<E extends keyof Events>(name: E, listener: Listener<Events[E]>): () => void {
    this.on(name, listener)
    return () => void this.off(name, listener)
  }

  emit<E extends keyof Events>(name: E, ...args: PayloadArgs<Events[E]>): this {
    const payload = args[0] as Events[E]
    for (const listener of this.listeners(name)) {
      if (!this.onListenerError) {
        listener.call(this, payload)
        continue
      }
      try {
        listener.call(this, payload)
      } catch (error) {
        this.onListenerError(error, name)
      }
    }
    return this
  }

  listeners<E extends keyof Events>(name: E): readonly Listener<Events[E]>[] {
    return this.lists.get(name) ?? []
  }

  clearAllListener(): this {
    this.lists.clear()
    return this
  }
}
