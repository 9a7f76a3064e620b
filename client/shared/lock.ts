const takenAt = new Map<string, number>()

interface ActLock {
  readonly locked: boolean
  unlock(): void
}

/**
 * Ignores repeated clicks and requests: after the first call for a key, all others within the window are locked.
 * They do not prolong it.
 */
export function getActLock(key: string, windowMs = 1500): ActLock {
  // Not the time of day: that can be set back, and the lock would hold for hours.
  const now = performance.now()
  const since = takenAt.get(key)
  const locked = since !== undefined && now - since <= windowMs
  if (!locked) takenAt.set(key, now)
  return { locked, unlock: () => void takenAt.delete(key) }
}

/** Who double-clicks wants it once. */
export function isDoubled(key: string): boolean {
  return getActLock(key, 500).locked
}
