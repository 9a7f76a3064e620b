let isTold = false

/** Into web storage, which can be full. Nothing that lies there is worth a failed operation: false when it isn't kept. */
export function keepText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch (error) {
    // Some are written every few seconds.
    if (!isTold) console.warn(`[storage] ${key} is not kept, nor is what follows`, error)
    isTold = true
    return false
  }
}
