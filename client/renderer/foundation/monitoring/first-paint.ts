/** The longest wait for the first paint. A page that stays empty, or is out of sight, never paints. */
const PAINTS_WITHIN_MS = 3000
const IDLE_WITHIN_MS = 1000

/** Resolves when the page has been drawn and has nothing urgent to do. */
export async function afterFirstPaint(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  new PerformanceObserver((_entries, observer) => {
    observer.disconnect()
    resolve()
  }).observe({ type: 'paint', buffered: true })
  const wait = () => setTimeout(resolve, PAINTS_WITHIN_MS)
  if (document.readyState === 'complete') wait()
  else addEventListener('load', wait, { once: true })
  await promise
  await new Promise(done => requestIdleCallback(done, { timeout: IDLE_WITHIN_MS }))
}
