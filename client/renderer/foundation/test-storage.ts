import { vi } from 'vitest'

/** Replaces the page's storage by the returned map, until the test calls `vi.unstubAllGlobals()`. */
export function stubLocalStorage(): Map<string, string> {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: unknown) => void kept.set(key, String(value)),
    removeItem: (key: string) => void kept.delete(key),
  })
  return kept
}
