let last = Date.now()

/** The time in milliseconds, strictly increasing: a cheap stamp for records made in the same millisecond. */
export function uniqueNow(): number {
  last = Math.max(Date.now(), last + 1)
  return last
}
