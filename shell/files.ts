/** What pages, main process and threads can do with files. Errors carry the system's `code`. */

export interface FileStat {
  size: number
  mtimeMs: number
  ctimeMs: number
  birthtimeMs: number
  isFile: boolean
  isDirectory: boolean
}

export interface FolderEntry extends FileStat {
  name: string
}

export interface PageFiles {
  stat(path: string): Promise<FileStat>
  /** One answer for each path, null where it can't be read. */
  statMany(paths: readonly string[]): Promise<(FileStat | null)[]>
  exists(path: string): Promise<boolean>
  canRead(path: string): Promise<boolean>
  /** By its rights; `probeWritable` tells for sure, and leaves its mark on whoever watches the folder. */
  canWrite(path: string): Promise<boolean>
  /** Names of a folder, in no order. */
  names(folder: string): Promise<string[]>
  /** The entries with their state, in batches, so that the first rows can be shown while the rest is read. */
  list(folder: string, onBatch?: (entries: FolderEntry[]) => void): Promise<FolderEntry[]>
  /** At most 16 MiB from the start of the file. */
  readHead(path: string, length: number): Promise<Uint8Array>
  /** Makes and removes a test file, the missing folders with it. */
  probeWritable(folder: string): Promise<void>
  ensureFolder(path: string): Promise<void>
  /** Moves to `to`, or to "name(1).ext" … when it is taken; never replaces a file. Resolves with the path it took. */
  moveToFreeName(from: string, to: string): Promise<string>
  remove(path: string): Promise<void>
}
