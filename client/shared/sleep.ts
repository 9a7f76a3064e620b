const LONGEST_GAP_MS = 60_000

/** The service says how long to wait before it is asked again. Zero, null or nonsense would mean without any pause. */
export function gapOf(given: unknown, usual = 1000): number {
  const ms = Number(given)
  return ms > 0 ? Math.min(ms, LONGEST_GAP_MS) : usual
}

/** Resolves after `ms` milliseconds. */
export function sleep(ms = 0): Promise<''> {
  return new Promise(resolve => setTimeout(resolve, ms, ''))
}
