import type { BackupCommands, BackupEvent } from '../backup/commands.ts'
import type { DownloadFlow, TaskRecord, TransferKind } from './records.ts'
import type { ShareSource } from './share-downloads.ts'

/** What the engine does when it is asked: one request, one answer each. Ids that are gone are passed over. */
export interface TransferCommands extends BackupCommands {
  /** The newest tasks; then "tasks" tells the older ones, and what changed. */
  join: (request?: undefined) => TransferState
  createUploads: (request: {
    /** The drive's folder; "0" is the top one. */
    readonly dirFid: string
    readonly paths: readonly string[]
    /** "upload_click" unless given. */
    readonly source?: string
    /** Kind of the disk the files lie on, for reports. */
    readonly winSource?: string
  }) => TaskRecord[]
  /** Rejects with the tip "该目录没有写入权限" when nothing can be written there. */
  createDownloads: (request: {
    readonly savePath: string
    readonly infos: readonly DownloadInfo[]
  }) => TaskRecord[]
  /** Without ids: all. `folder`: the open folder task, whose children are meant. */
  pause: (request: TaskChoice) => void
  /** False when another folder task is working and nothing was resumed ("不能同时触发多个文件夹任务"). */
  resume: (request: TaskChoice) => boolean
  remove: (
    request: TaskChoice & {
      /** Without ids: which list is emptied. For a folder task: which of its lists. */
      readonly from: 'running' | 'complete'
      /** Also what was downloaded. */
      readonly removeLocal?: boolean
    },
  ) => void
  /** A stretch of a folder task's children: newest finished first, or as they will be taken. */
  children: (request: {
    readonly id: string
    readonly tab: 'running' | 'complete'
    readonly from: number
    readonly count: number
  }) => { readonly total: number; readonly tasks: TaskRecord[] }
  /** The id of an uploaded folder in the drive, looked up when it isn't known yet; "" when there is none. */
  initFid: (request: { readonly id: string }) => string
  /** Whether a folder task could start now (this one, when an id is given). */
  canStartDirTask: (request: { readonly kind: TransferKind; readonly id?: string }) => boolean
  /** What the page knows of the user. Members not given stay as they are. */
  setUser: (request: Partial<TransferUser>) => void
  /** Nothing without traffic control; else "update:flow" follows. */
  fetchDownloadFlow: (request?: undefined) => void
  /** At most once an hour unless forced; resolves when it is over, with false when there was none. */
  testSpeed: (request?: { readonly force?: boolean }) => boolean
}

export type TransferCommand = keyof TransferCommands

export interface TaskChoice {
  readonly kind: TransferKind
  readonly folder?: string
  readonly ids?: readonly string[]
}

/** A drive file as the lists hold it, with what special downloads add. */
export interface DownloadInfo {
  readonly fid: string
  readonly file_name: string
  readonly size?: number
  /** False for a folder. */
  readonly file?: boolean
  /** 0 for a folder. */
  readonly file_type?: number
  readonly thumbnail?: string
  readonly dir_fid?: string
  readonly download_url?: string
  readonly range_size?: number
  readonly isShare?: boolean
  readonly isFastShare?: boolean
  readonly shareInfo?: ShareSource
  readonly source?: string
  /** For a resource that the service has put into the drive to be downloaded from there. */
  readonly speedupToken?: string
}

export interface TransferUser {
  /** "NORMAL", "SUPER_VIP" … */
  readonly memberType: string
  /** Traffic control is on: downloaded bytes are reported. */
  readonly needReportFlow: boolean
  /** State of the fast-download quota, for reports. */
  readonly spl: string
}

export interface TransferState {
  readonly upload: readonly TaskRecord[]
  readonly download: readonly TaskRecord[]
}

export interface QuentaEvent {
  readonly event: string
  readonly params: Readonly<Record<string, unknown>>
  /** Tells of the client, not of what its user does. */
  readonly weak?: boolean
}

/** What the engine tells by itself. Tasks come at most once a tick (150 ms). */
export type TransferEvent =
  | BackupEvent
  | {
      readonly name: 'tasks'
      readonly kind: TransferKind
      /** New and changed ones. A folder task stands here too whenever one of its children changed. */
      readonly changed: readonly TaskRecord[]
      readonly removed: readonly string[]
      /** Some task is at work. */
      readonly running: boolean
    }
  /** Children of folder tasks included: they have a `pid`. */
  | { readonly name: 'finish'; readonly tasks: readonly TaskRecord[] }
  | { readonly name: 'error'; readonly tasks: readonly TaskRecord[] }
  | { readonly name: 'update:flow'; readonly flow: DownloadFlow }
  /** The drive is full; the engine has paused all uploads. */
  | { readonly name: 'cloudNoSpace' }
  /** Code 31001: everything is paused until the user has signed in again. */
  | { readonly name: 'sessionEnded' }
  /** Code 32011: a phone number must be bound first. */
  | { readonly name: 'needRealName'; readonly url: string; readonly data: unknown }
  /** The engine had to start anew: join again. */
  | { readonly name: 'restarted' }
  /** For the page's analytics: `appQuenta.event(event, params)` for each. */
  | { readonly name: 'quenta'; readonly events: readonly QuentaEvent[] }
