import { useMemo, useRef } from 'react'
import type { FolderEntry } from '../page/types.ts'
import { comparison, isWanted, type Sort, type Wanted } from './entries.ts'

interface Sorted {
  readonly entries: readonly FolderEntry[]
  readonly rows: readonly FolderEntry[]
  readonly wanted: Wanted
  readonly sort: Sort
}

/**
 * Returns the entries to show, in order. While a folder is being read, new entries are added to those already sorted,
 * which takes less time than sorting all again.
 */
export function useRows(entries: readonly FolderEntry[], wanted: Wanted, sort: Sort): readonly FolderEntry[] {
  const last = useRef<Sorted>(null)
  return useMemo(() => {
    const known = last.current
    const goesOn = known?.wanted === wanted && known.sort === sort && continues(entries, known.entries)
    const sorted = goesOn ? known.rows : []
    const fresh = entries.slice(goesOn ? known.entries.length : 0).filter(entry => isWanted(entry, wanted))
    const rows = fresh.length ? [...sorted, ...fresh].sort(comparison(sort)) : sorted
    last.current = { entries, rows, wanted, sort }
    return rows
  }, [entries, wanted, sort])
}

function continues(entries: readonly FolderEntry[], known: readonly FolderEntry[]): boolean {
  return known.length > 0 && entries[0] === known[0] && entries[known.length - 1] === known.at(-1)
}
