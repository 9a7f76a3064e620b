import { useEffect, useState } from 'react'

/**
 * How long the window counts as watched after the user's last input. The user may still be reading without touching
 * anything.
 */
const REST_MS = 30_000
const SIGNS = ['pointermove', 'pointerdown', 'wheel', 'keydown', 'focus'] as const

/**
 * Whether somebody seems to watch the window. If not, stop decorative animations: they would take a fifth of a
 * processor core on a computer without a graphics card.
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
