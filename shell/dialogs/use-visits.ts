import { useCallback, useState } from 'react'
import { nameOf, parentOf } from './paths.ts'

/**
 * The history of opened folders. `back` is undefined at the first folder, and `forward` at the last. Both call `arrive`
 * with the name of the entry to select.
 */
export function useVisits(first: string, arrive: (name: string | null) => void) {
  const [{ paths, at }, setVisits] = useState({ paths: [first] as readonly string[], at: 0 })
  const path = paths[at]!
  const visit = useCallback((to: string) => {
    setVisits(last => {
      if (last.paths[last.at] === to) return last
      return { paths: [...last.paths.slice(0, last.at + 1), to], at: last.at + 1 }
    })
  }, [])
  const step = (by: -1 | 1) => {
    const to = paths[at + by]
    if (!to) return undefined
    return () => {
      setVisits({ paths, at: at + by })
      // After going back to the folder above, the folder that the user has left is selected.
      arrive(parentOf(path) === to ? nameOf(path) : null)
    }
  }
  return { path, visit, back: step(-1), forward: step(1) }
}
