/** The first call runs at once; of the others within `ms`, the last one runs at its end. */
export function throttle<Args extends unknown[]>(fn: (...args: Args) => unknown, ms: number) {
  let waiting: Args | undefined
  let resting = false
  const run = (args: Args) => {
    resting = true
    setTimeout(() => {
      resting = false
      const last = waiting
      waiting = undefined
      if (last) run(last)
    }, ms)
    fn(...args)
  }
  return (...args: Args): void => {
    if (resting) waiting = args
    else run(args)
  }
}
