import type { RecentQuery } from '../../api/recent.ts'
import { readJsonStorage, writeJsonStorage } from '../../foundation/local-storage.ts'

/** Which blocks of the page of recent files are open. */
export interface RecentShowFlags {
  readonly staticdir: boolean
  readonly recent: boolean
  readonly series: boolean
}

/**
 * A record in web storage. It is read only once, and then also kept in memory. Fields with a value of the wrong type
 * are left out.
 */
function keptRecord<Fields extends object>(key: string, defaults: Fields) {
  let kept: Fields | undefined
  function read(): Fields {
    if (kept) return kept
    const stored = readJsonStorage(key, true)
    const isKnown = ([field, value]: [string, unknown]) =>
      Object.hasOwn(defaults, field) && typeof value === typeof defaults[field as keyof Fields]
    kept = { ...defaults, ...Object.fromEntries(Object.entries(stored).filter(isKnown)) }
    return kept
  }
  return {
    read,
    save(change: Partial<Fields>): void {
      const before = read()
      const isNews = Object.entries(change).some(([field, value]) => before[field as keyof Fields] !== value)
      if (!isNews) return
      kept = { ...before, ...change }
      writeJsonStorage(key, kept)
    },
  }
}

const query = keptRecord<RecentQuery>('__rc_rq__', { q_plat: '', q_cat: '', ex_cat: 'image' })
const flags = keptRecord<RecentShowFlags>('__rc_md__', { staticdir: true, recent: true, series: true })

export const recentSettingsStore = {
  getRecentQuery: query.read,
  saveRecentQuery: query.save,
  getRecentShowFlags: flags.read,
  saveRecentShowFlags: flags.save,
}
