const FIRST_PAUSE_MS = 5000
const LONGEST_PAUSE_MS = 300_000

interface LaterQuestion {
  /** Call this when the service has not answered. The request is sent again after a pause, which grows each time. */
  again(): void
  answered(): void
}

/**
 * Repeats a request until the service answers. Some data is requested only when a window opens. If that request failed
 * and were not repeated, the window would never get the data.
 */
export function askLater(ask: () => unknown): LaterQuestion {
  let pause = FIRST_PAUSE_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    again() {
      clearTimeout(timer)
      timer = setTimeout(ask, pause)
      pause = Math.min(2 * pause, LONGEST_PAUSE_MS)
    },
    answered() {
      clearTimeout(timer)
      pause = FIRST_PAUSE_MS
    },
  }
}
