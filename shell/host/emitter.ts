import type { Emitter, Off } from './types.ts'

/** Listeners run in the order in which they were added. If one of them throws, the others still run. */
export class Events<Table extends Record<keyof Table, unknown[]>> implements Emitter<Table> {
  private readonly listeners = new Map<keyof Table, Set<(...args: any[]) => void>>()

  on<E extends keyof Table>(event: E, listener: (...args: Table[E]) => void): Off {
    let known = this.listeners.get(event)
    if (!known) {
      known = new Set()
      this.listeners.set(event, known)
    }
    // Each subscription gets a function of its own. So the same listener can be added twice, and each `Off` removes
    // only one of them.
    const entry = (...args: Table[E]) => listener(...args)
    known.add(entry)
    return () => void known.delete(entry)
  }

  once<E extends keyof Table>(event: E, listener: (...args: Table[E]) => void): Off {
    const off = this.on(event, (...args) => {
      off()
      listener(...args)
    })
    return off
  }

  emit<E extends keyof Table>(event: E, ...args: Table[E]): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        // If one listener fails, the others must still run. So its error is thrown later, and reaches the error handler
        // of the process.
        queueMicrotask(() => {
          throw error
        })
      }
    }
  }
}
