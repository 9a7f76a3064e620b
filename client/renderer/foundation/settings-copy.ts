import type { DeepPartial } from '#shared/bridge-records.ts'
import { mergeChanges } from '#shared/merge-changes.ts'

/**
 * Settings that the main process keeps, as this window shows them: what is changed here counts at once, and a record from
 * before doesn't take it back.
 */
export function copySettings<Settings extends object>(
  initial: Settings,
  show: (settings: Settings) => void,
  send: (changes: DeepPartial<Settings>) => Promise<unknown>,
) {
  let known = initial
  let underWay: readonly DeepPartial<Settings>[] = []
  const showAll = () => show(underWay.reduce<Settings>(mergeChanges, { ...known }))
  return {
    /** As the main process has them. */
    known: () => known,

    learn(record: Settings): void {
      known = record
      showAll()
    },

    /** Takes the changed members alone, since other windows change settings too. */
    async change(changes: DeepPartial<Settings>): Promise<void> {
      underWay = [...underWay, changes]
      showAll()
      try {
        await send(changes)
        known = mergeChanges(known, changes)
      } finally {
        underWay = underWay.filter(one => one !== changes)
        showAll()
      }
    },
  }
}
