import { useEffect, useState } from 'react'

/** Whoever reads a list touches nothing for a while. */
const REST_MS = 30_000
const SIGNS = ['pointermove', 'pointerdown', 'wheel', 'keydown', 'focus'] as const

/**
 * For what moves only to be seen: without a graphics card it would take a fifth of a core for as long as the window is open.
 * What is new has its time, too, and then rests until somebody is at the window again.
 */
export function useIsWatched(): boolean {
  const [isWatched, setWatched] = useState(() => document.visibilityState === 'visible')
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const look = () => {
      const isSeen = document.visibilityState === 'visible'
      setWatched(isSeen)
      clearTimeout(timer)
      if (isSeen) timer = setTimeout(setWatched, REST_MS, false)
    }
    look()
    const end = new AbortController()
    const { signal } = end
    document.addEventListener('visibilitychange', look, { signal })
    for (const sign of SIGNS) addEventListener(sign, look, { signal, capture: true, passive: true })
    return () => {
      end.abort()
      clearTimeout(timer)
    }
  }, [])
  return isWatched
}
