let hasWarned = false

/**
 * Keeps a text in web storage. Returns false when that fails, for example because the storage is full. No operation
 * should fail because of that, so nothing is thrown.
 */
export function keepText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch (error) {
    // Warn only once, since some texts are written every few seconds.
    if (!hasWarned) console.warn(`[storage] ${key} could not be stored; later failures are not logged`, error)
    hasWarned = true
    return false
  }
}
