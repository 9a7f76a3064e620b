const takenAt = new Map<string, number>()

interface ActLock {
  readonly locked: boolean
  unlock(): void
}

/**
 * Detects repeated clicks and requests. The first call for a key locks it for `windowMs`. During this time, further
 * calls return `locked` as true.
 */
export function getActLock(key: string, windowMs = 1500): ActLock {
  // This clock can't be set back. If `Date.now()` was set back, the lock would hold for hours.
  const now = performance.now()
  const since = takenAt.get(key)
  const locked = since !== undefined && now - since <= windowMs
  if (!locked) takenAt.set(key, now)
  return { locked, unlock: () => void takenAt.delete(key) }
}

/** True for the second click of a double click, since the user wants the action only once. */
export function isDoubled(key: string): boolean {
  return getActLock(key, 500).locked
}
