import type { EBackupType } from './backup/kinds.ts'
import type { TaskRecord } from './transfers/records.ts'

/** With what the ball and its list begin. */
export interface FloatingStart {
  readonly isSVip: boolean
  readonly isShowEntry?: boolean
}

export interface FloatingTaskItem
  extends Pick<TaskRecord, 'id' | 'name' | 'nodeType' | 'status' | 'progress' | 'taskType' | 'formatType'> {
  /** Bytes a second. */
  readonly displaySpeed: number
}

/** What the main window tells ball and list. A part changes its own fields alone. */
export interface FloatingTasksPayload {
  /** The first running ones. */
  readonly uploadList?: readonly FloatingTaskItem[]
  readonly downloadList?: readonly FloatingTaskItem[]
  /** Of all that run. */
  readonly uploadNum?: number
  readonly downloadNum?: number
  readonly isRunning?: boolean
  /** Per cent, of the one task that is followed. */
  readonly taskProgress?: number
  /** Bytes a second, of all. */
  readonly totalRate?: number
  readonly isSVip?: boolean
  /** Of the trial of fast downloads: whether it is offered, whether it runs, and its seconds left. */
  readonly isShowEntry?: boolean
  readonly isInPrivilege?: boolean
  readonly duration?: number
  /** Files that came into folders which could be backed up since the user last looked. */
  readonly newFiles?: { readonly [Type in EBackupType]?: number }
  readonly enableFileBackup?: boolean
}

export interface FloatingLogRecord {
  /** "2101" is a click, "2201" an exposure. */
  readonly event_id: string
  readonly arg1: string
  readonly params: Readonly<Record<string, string>>
}
