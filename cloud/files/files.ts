import type { Contents } from './contents.ts'
import type { DriveFile } from './drive-file.ts'
import type { RecentRecords } from './recent-records.ts'
import type { FileRow, FileTree } from './tree.ts'

/** What all that works with files gets of them. */
export interface Files {
  /** Folders and files of every user. */
  tree: FileTree
  /** The bytes behind them. */
  contents: Contents
  /** What users did last. */
  recent: RecentRecords
  /** The record that clients get of an entry, with signed picture addresses. */
  describe(row: FileRow): DriveFile
}
