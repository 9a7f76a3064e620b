import type { DriveFile } from '../../api/drive-file.ts'
import type { ListKey } from './file-model-state.ts'
import { changeFiles } from './recent-rows.ts'

export interface ListPlace {
  readonly listType: ListKey
  readonly place: string
}

interface OwnChange {
  concerns(list: ListPlace): boolean
  /** Returns the row after the change, or undefined if the change has removed it. */
  apply(row: DriveFile): DriveFile | undefined
  /** A row that the change adds to the list. */
  readonly added?: DriveFile
}

interface KeptChange {
  readonly change: OwnChange
  /**
   * The number of the change, infinite until the service has made it. Answers to requests with higher numbers contain
   * the change.
   */
  knownSince: number
  metAnswers: boolean
}

/**
 * Applies the user's own changes to answers of the service that don't contain them yet. Without this, a deleted file
 * would appear again with the next page, until the service has deleted it.
 */
export class OwnChanges {
  private readonly kept = new Set<KeptChange>()
  private readonly nextNumber: () => number

  /** Requests and changes both get their numbers from `nextNumber`, so the numbers show which came first. */
  constructor(nextNumber: () => number) {
    this.nextNumber = nextNumber
  }

  /**
   * Applies a change to all lists that load from now on. Call `done` when the service has made the change, or `revoke`
   * if it fails. If `done` returns true, refresh the open list.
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
   * Applies the user's changes to an answer that may not contain them yet. If `isOutdated` is true, the service has a
   * newer list, so request the list again.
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
