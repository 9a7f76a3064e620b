import type { DriveFile } from '../../api/drive-file.ts'
import type { ListKey } from './file-model-state.ts'
import { changeFiles } from './recent-rows.ts'

export interface ListPlace {
  readonly listType: ListKey
  readonly place: string
}

interface OwnChange {
  concerns(list: ListPlace): boolean
  /** The row as it is after the change; undefined when it is gone. */
  apply(row: DriveFile): DriveFile | undefined
  /** A row that the list has from now on. */
  readonly added?: DriveFile
}

interface KeptChange {
  readonly change: OwnChange
  /** Questions with a lower number may have been answered before the service knew of the change. */
  knownSince: number
  metAnswers: boolean
}

/**
 * What the user has changed, held against answers that are older: without it a deleted file would be back with the
 * next page, for as long as the service is busy with it.
 */
export class OwnChanges {
  private readonly kept = new Set<KeptChange>()
  private readonly nextNumber: () => number

  /** Questions and changes are numbered in one row. */
  constructor(nextNumber: () => number) {
    this.nextNumber = nextNumber
  }

  /**
   * Counts at once. `done` says that the service has carried it out, and tells whether answers came in between: their
   * totals may be a little off. `revoke` says that it has not.
   */
  begin(change: OwnChange): { done(): boolean; revoke(): void } {
    const entry: KeptChange = { change, knownSince: Number.POSITIVE_INFINITY, metAnswers: false }
    this.kept.add(entry)
    return {
      done: () => {
        entry.knownSince = this.nextNumber()
        return entry.metAnswers
      },
      revoke: () => void this.kept.delete(entry),
    }
  }

  /**
   * An answer as it would be if the service had known all. `isOutdated`: the service knows more by now, so it is worth
   * asking again.
   */
  overlay<Answer extends { readonly rows: readonly DriveFile[]; readonly total: number }>(
    list: ListPlace,
    request: number,
    isFirst: boolean,
    answer: Answer,
  ): Answer & { readonly isOutdated: boolean } {
    let { rows, total } = answer
    let isOutdated = false
    for (const entry of this.kept) {
      const { change, knownSince } = entry
      if (knownSince < request || !change.concerns(list)) continue
      entry.metAnswers = true
      isOutdated ||= knownSince < Number.POSITIVE_INFINITY
      const before = rows.length
      rows = rows.flatMap(row => changeFiles(row, file => change.apply(file)) ?? [])
      total -= before - rows.length
      const { added } = change
      if (added && isFirst && !rows.some(({ fid }) => fid === added.fid)) {
        rows = [added, ...rows]
        total++
      }
    }
    return { ...answer, rows, total, isOutdated }
  }
}
