type Listener = (...args: any[]) => void

/** Events by name, for what is made by a chain of calls: each answers the emitter. */
export class LottieEventer {
  // Lists are replaced, never changed: an emit under way keeps the one it started with.
  private readonly lists = new Map<string, readonly Listener[]>()

  on(name: string, fn: Listener): this {
    this.lists.set(name, [...(this.lists.get(name) ?? []), fn])
    return this
  }

  once(name: string, fn: Listener): this {
    const first: Listener = (...args) => {
      this.off(name, first)
      fn(...args)
    }
    return this.on(name, first)
  }

  /** Without a listener, all of the event. */
  off(name: string, fn?: Listener): this {
    const rest = fn ? (this.lists.get(name) ?? []).filter(entry => entry !== fn) : []
    if (rest.length > 0) this.lists.set(name, rest)
    else this.lists.delete(name)
    return this
  }

  emit(name: string, ...args: unknown[]): this {
    for (const fn of this.lists.get(name) ?? []) fn(...args)
    return this
  }
}
