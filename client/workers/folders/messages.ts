import type { FolderRules } from './rules.ts'

/** Found files, a column each: a hundred thousand records would hold up both threads. */
export interface FoundFiles {
  /** Below the followed folder, with "/". */
  readonly paths: readonly string[]
  readonly sizes: Float64Array
  readonly mtimes: Float64Array
  /** Also of a file whose former time was put back. */
  readonly ctimes: Float64Array
  readonly birthtimes: Float64Array
  /** The disk's own numbers of them. 0: it numbers its files anew now and then. */
  readonly inos: Float64Array
}

/** Its name holds bytes that are no text. */
export const NO_NAME = 'EILSEQ'

export interface Unreadable {
  readonly path: string
  /** The system's, or `NO_NAME`. */
  readonly code: string
}

export type ToFolders =
  | {
      readonly op: 'follow'
      readonly id: number
      readonly root: string
      readonly rules: FolderRules
      /** A disk of its own was there when it was last seen. */
      readonly wasMounted: boolean
    }
  /** Looks at everything anew. */
  | { readonly op: 'scan'; readonly id: number }
  /** Something was missing: is the folder itself there? */
  | { readonly op: 'look'; readonly id: number }
  | { readonly op: 'leave'; readonly id: number }

export type FromFolders =
  /** `live`: just changed, so it may change again soon. */
  | { readonly op: 'files'; readonly id: number; readonly live: boolean; readonly files: FoundFiles }
  /** Files or whole folders that are no longer there. */
  | { readonly op: 'gone'; readonly id: number; readonly paths: readonly string[] }
  | { readonly op: 'scanning'; readonly id: number }
  /** The system watches no more folders: changes of this one are found later. */
  | { readonly op: 'unwatched'; readonly id: number; readonly code: string; readonly reason: string }
  /** All that is there has been told. */
  | {
      readonly op: 'scanned'
      readonly id: number
      readonly unreadable: readonly Unreadable[]
      /** Left out, for they lead out of the folder. */
      readonly links: readonly string[]
    }
  /** The folder itself went away, or came back; a scan follows. `mounted`: it is, or was, a disk of its own. */
  | { readonly op: 'root'; readonly id: number; readonly present: boolean; readonly mounted: boolean }
