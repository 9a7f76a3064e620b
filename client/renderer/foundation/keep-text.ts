/** Into web storage, which can be full. Nothing that lies there is worth a failed operation: false when it isn't kept. */
export function keepText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch (error) {
    console.warn(`[storage] ${key} is not kept`, error)
    return false
  }
}
