import type { DownloadInfo } from '../transfers/commands.ts'
import type { TaskRecord } from '../transfers/records.ts'
import type { AddBackupFailure, EBackupType } from './kinds.ts'
import type { OfficeAnswer, OfficeCall } from './office.ts'
import type { EBackupMode } from './preference.ts'
import type { SniffedFolders, SniffedList } from './sniffed.ts'

/** A backed-up folder as pages see it. */
export interface BackupFolder extends TaskRecord {
  readonly backupType: EBackupType
  readonly backupMode: EBackupMode
  /** Files that wait while the folder stands still. */
  readonly waitingNum: number
  readonly counts: Readonly<Record<EBackupDetailTab, number>>
}

export const EBackupDetailTab = { ALL: 'all', FINISH: 'finish', LOADING: 'loading', ERROR: 'error' } as const
export type EBackupDetailTab = (typeof EBackupDetailTab)[keyof typeof EBackupDetailTab]

export interface BackupState {
  /** Newest first. */
  readonly folders: readonly BackupFolder[]
  /** The service has told which folders there are. */
  readonly restored: boolean
  readonly deviceName: string
  /** The drive's folder of this computer. */
  readonly rootFid: string
}

/** What the service lets the user back up. */
export interface BackupUser {
  readonly isSVip: boolean
  /** Bytes; 0 while unknown. */
  readonly totalCapacity: number
}

export interface BackupResult {
  readonly success: boolean
  readonly backupType: EBackupType
  /** For the user; empty when all went well. */
  readonly msg: string
  /** Of a folder that was not added: a key of `EAddBackupError`, or "Others_" with the service's code. */
  readonly failure?: AddBackupFailure | `Others_${string}`
  /** The service's word against a removal, for reports. */
  readonly code?: string
  /** There was one of this kind already, and there is no second. */
  readonly wasThere?: boolean
  /** Of the folder that is backed up now. */
  readonly id?: string
  readonly name?: string
  /** Folders that were there before one went. */
  readonly count?: number
}

/** Asked by another window, which knows its answer by the name that it gives itself. */
interface FromWindow {
  readonly fromWindow?: string
}
export interface CreateBackupDir extends FromWindow {
  readonly dirPath: string
  readonly type?: EBackupType
  readonly source?: string
  readonly shouldToast?: boolean
  /** The main window shows its dialog of success unless this is false. */
  readonly needOpenSniffingSucc?: boolean
}
export interface RemoveBackupDir extends FromWindow {
  readonly backupType: EBackupType
  readonly shouldToast?: boolean
}
export type BackupDirAnswer = BackupResult & FromWindow

export interface BackupCommands {
  /** From then on "backups" tells what changed. */
  joinBackups: (request: BackupUser) => BackupState
  createBackup: (request: {
    readonly dirPath: string
    /** "specify" unless given. */
    readonly type?: EBackupType
    readonly source?: string
  }) => BackupResult
  removeBackup: (request: { readonly id: string }) => BackupResult
  /** Without `folder` the ids are those of folders. */
  pauseBackup: (request: BackupChoice) => void
  resumeBackup: (request: BackupChoice) => void
  /** Takes failed files off the list until they change. */
  removeBackupFiles: (request: { readonly folder: string; readonly ids: readonly string[] }) => void
  /** A stretch of a folder's files, newest first. */
  backupFiles: (request: {
    readonly id: string
    readonly tab: EBackupDetailTab
    readonly from: number
    readonly count: number
  }) => { readonly total: number; readonly tasks: TaskRecord[] }
  /** What lies in a folder that could be backed up; nothing unless suggestions are on. */
  sniffedFiles: (request: {
    readonly type: EBackupType
    readonly from: number
    readonly count: number
    /** Names right in the folder; without them, everything there. */
    readonly only?: readonly string[]
  }) => SniffedList
  /** The page is open, so the traffic is looked at more often. */
  showBackups: (request: { readonly shown: boolean }) => void
  /** What the add-in of the office programs asks for. */
  callOffice: (request: OfficeCall) => OfficeAnswer
}

export interface BackupChoice {
  readonly folder?: string
  readonly ids: readonly string[]
}

/** What came of a folder since its last notice. */
export interface BackupNotice {
  readonly id: string
  readonly name: string
  readonly path: string
  readonly fid: string
  readonly backupType: EBackupType
  readonly finished: number
  readonly failed: number
  /** Bytes a second, while files were on their way. */
  readonly avgSpeed: number
  /** In ms. */
  readonly costTime: number
}

interface BackupTrouble {
  readonly id: string
  readonly name: string
  readonly fid: string
  readonly backupType: EBackupType
  readonly code: string | number
  readonly tips: string
}

export type BackupEvent =
  | { readonly name: 'backupSniffed'; readonly folders: SniffedFolders }
  | {
      readonly name: 'backups'
      readonly changed: readonly BackupFolder[]
      readonly removed: readonly string[]
      readonly running: boolean
      readonly restored: boolean
      readonly rootFid: string
    }
  | { readonly name: 'backupNotice'; readonly notice: BackupNotice }
  /** A whole folder stands still, and goes on by itself once it can. */
  | { readonly name: 'backupTrouble'; readonly trouble: BackupTrouble }
  /** Of these kinds no folder is backed up any more. */
  | { readonly name: 'backupEnded'; readonly types: readonly EBackupType[] }
  /** The traffic is used up, or a file is refused for its size or the room in the drive. */
  | { readonly name: 'backupQuota'; readonly code: number | 'flow' }
  /** A former version of an office document, to be downloaded. */
  | { readonly name: 'backupOfficeRestored'; readonly file: DownloadInfo }
  | { readonly name: 'backupOfficeError'; readonly text: string }
