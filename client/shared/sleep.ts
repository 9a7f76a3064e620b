const LONGEST_GAP_MS = 60_000

/**
 * Returns the pause before the next request, as the service wants it. If the service sends no valid pause, returns
 * `usual`.
 */
export function gapOf(given: unknown, usual = 1000): number {
  const ms = Number(given)
  return ms > 0 ? Math.min(ms, LONGEST_GAP_MS) : usual
}

export function sleep(ms = 0): Promise<''> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, ms, '') as { unref?(): void }
    // A thread that has nothing else to do needn't wait for this pause, and can end. In pages, `unref` doesn't exist.
    timer.unref?.()
  })
}
