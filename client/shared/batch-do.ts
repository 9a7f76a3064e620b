/**
 * Runs `fn` with the last arguments of a burst of calls: `waitMs` after the last one, or, in a burst that lasts
 * longer than that, at the next call.
 */
export function batchDo<Args extends unknown[]>(
  fn: (...args: Args) => unknown,
  waitMs = 500,
): (...args: Args) => Promise<void> {
  let burstStart: number | null = null
  let dropPending: (() => void) | null = null

  return async (...args) => {
    burstStart ??= performance.now()
    dropPending?.()
    dropPending = null
    if (performance.now() - burstStart > waitMs) {
      burstStart = null
      await fn(...args)
      return
    }
    const isLast = await new Promise<boolean>(resolve => {
      const timer = setTimeout(resolve, waitMs, true)
      dropPending = () => {
        clearTimeout(timer)
        resolve(false)
      }
    })
    if (!isLast) return
    dropPending = null
    burstStart = null
    try {
      await fn(...args)
    } catch (error) {
      // Nobody waits for a delayed run.
      console.warn('[batchDo]', error)
    }
  }
}
