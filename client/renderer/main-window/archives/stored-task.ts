import { readJsonStorage, writeJsonStorage } from '../../foundation/local-storage.ts'

/** A decompression that the service works on, and what is needed to follow it. */
export interface FollowedTask {
  readonly taskInfo: {
    readonly taskId: string
    readonly title: string
    /** Of the archive, in bytes. */
    readonly size: number
  }
  readonly fileData: { readonly fid: string; readonly file_name: string }
  /** The address of the folder it goes to. */
  readonly openFilePath: string
}

const keyOf = (uid: string) => `${uid}__unzip__info__`

/** Each user's running decompression, so that he hears of its end after a restart too. */
export const unzipInfoStore = {
  save: (uid: string, task: FollowedTask) => writeJsonStorage(keyOf(uid), task),
  load(uid: string): FollowedTask | undefined {
    const stored: Partial<FollowedTask> = readJsonStorage(keyOf(uid), true)
    return stored.taskInfo?.taskId && stored.fileData ? (stored as FollowedTask) : undefined
  },
  clear: (uid: string) => localStorage.removeItem(keyOf(uid)),
}
