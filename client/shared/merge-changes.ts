/** Groups are merged member by member; lists and single values are replaced. Neither record is changed. */
export function mergeChanges<T extends object>(stored: T, changes: object): T {
  const merged = { ...stored } as Record<string, unknown>
  for (const [key, value] of Object.entries(changes)) {
    // As a member of its own this name would become the prototype of whatever reads the record.
    if (key === '__proto__') continue
    const old = Object.hasOwn(merged, key) ? merged[key] : undefined
    merged[key] = isGroup(value) ? mergeChanges(isGroup(old) ? old : {}, value) : value
  }
  return merged as T
}

function isGroup(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
