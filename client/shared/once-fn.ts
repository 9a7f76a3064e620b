/** Calls `fn` the first time only, also when that call throws. */
export function onceFn<Args extends unknown[]>(fn: (...args: Args) => unknown): (...args: Args) => void {
  let called = false
  return (...args) => {
    if (called) return
    called = true
    fn(...args)
  }
}
