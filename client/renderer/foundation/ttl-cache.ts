const entries = new Map<string, { expireTs: number; value: unknown }>()

/** For answers that several parts of a page want at nearly the same time. */
export const ttlCache = {
  setCache(key: string, value: unknown, seconds = 5): void {
    entries.set(key, { expireTs: Date.now() + seconds * 1000, value })
  },
  /** Nothing for an empty value, too. */
  getVal<Value = any>(key: string): Value | undefined {
    const entry = entries.get(key)
    if (entry && Date.now() < entry.expireTs) return (entry.value as Value) || undefined
    entries.delete(key)
    return undefined
  },
}
