import { useCallback, useState } from 'react'

/** The folders that were open one after the other, and the way back and forth among them. */
export function useVisits(first: string) {
  const [{ paths, at }, setVisits] = useState({ paths: [first] as readonly string[], at: 0 })
  const visit = useCallback((to: string) => {
    setVisits(last => {
      if (last.paths[last.at] === to) return last
      return { paths: [...last.paths.slice(0, last.at + 1), to], at: last.at + 1 }
    })
  }, [])
  return {
    path: paths[at]!,
    before: paths[at - 1],
    after: paths[at + 1],
    visit,
    step: (by: -1 | 1) => setVisits({ paths, at: at + by }),
  }
}
