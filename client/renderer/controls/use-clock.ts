import { useSyncExternalStore } from 'react'

const LOOK_MS = 60_000

/**
 * Reads a text that depends on the time, such as "今天" or "3分钟前". Reads it again every minute, so that it stays correct.
 */
export function useClock<Value extends string | number>(read: () => Value): Value {
  return useSyncExternalStore(follow, read)
}

function follow(look: () => void): () => void {
  const timer = setInterval(look, LOOK_MS)
  document.addEventListener('visibilitychange', look)
  return () => {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', look)
  }
}
