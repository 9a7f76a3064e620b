import type { Contents } from './contents.ts'
import type { DriveFile } from './drive-file.ts'
import type { FileRow } from './file-row.ts'
import type { RecentRecords } from './recent-records.ts'
import type { RecycledRecords } from './recycled-records.ts'
import type { FileTree } from './tree.ts'

/** What all that works with files gets of them. */
export interface Files {
  /** Folders and files of every user. */
  tree: FileTree
  /** The bytes behind them. */
  contents: Contents
  /** What they have deleted. */
  recycled: RecycledRecords
  /** What they did last. */
  recent: RecentRecords
  /** The record that clients get of an entry, with signed picture addresses. */
  describe(row: FileRow): DriveFile
}
