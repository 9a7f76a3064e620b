import { Emitter, type Listener } from './emitter.ts'

const emitter = new Emitter()

/** One bus for everything in this page or process. */
export const eventBus = {
  /** `replace` takes all other listeners of the event off first. */
  on(name: string, callback: Listener<any>, once = false, replace = false): void {
    if (once) {
      emitter.once(name, callback)
      return
    }
    if (replace) emitter.off(name)
    emitter.on(name, callback)
  },
  emit(name: string, payload?: unknown): void {
    emitter.emit(name, payload)
  },
  off(name: string, callback: Listener<any>): void {
    emitter.off(name, callback)
  },
  clear(name?: string): void {
    if (name === undefined) emitter.clearAllListener()
    else emitter.off(name)
  },
}
