let last = Date.now()

/** The time in ms since 1970. Each call returns a higher number, even within the same millisecond. */
export function uniqueNow(): number {
  last = Math.max(Date.now(), last + 1)
  return last
}
