import type { BackupPreference } from '../backup/preference.ts'
import type { EnvConfig } from '../env-config.ts'
import type { MonitorFields } from '../tracking/index.ts'
import type { TransferCommand } from './commands.ts'
import type { TaskError } from './records.ts'

/** What the main process hands to the engine's thread at its start. */
export interface EngineStart {
  readonly databaseFile: string
  readonly logsFolder: string
  /** Keeps the threads' compiled code: each starts 0.2 s earlier with it and needs 10 MB less. */
  readonly codeCache: string
  /** Absent in production. */
  readonly override?: Partial<EnvConfig>
  /** The shell's network handover. */
  readonly network: unknown
  /** Of the query of every request. */
  readonly commonParams: Readonly<Record<string, unknown>>
  readonly platform: string
  /** A module that stands in for this machine's files, for tests. */
  readonly filePort?: { readonly module: string; readonly data?: unknown }
  readonly uid: string
  readonly deviceId: string
  readonly reports: {
    /** Member type and channel. */
    readonly common: MonitorFields
    /** The machine and the client. */
    readonly machine: MonitorFields
  }
  readonly backup: BackupSurroundings
}

/** What the main process knows and backups follow. */
export interface BackupSurroundings {
  readonly preference: BackupPreference
  /** The computer is busy. */
  readonly highLoad: boolean
  /** The client's own data. A backup of the folders around would feed itself for ever. */
  readonly ownFolders: readonly string[]
  /** Takes copies of office documents until they are in the drive. Its name is that of their folder there. */
  readonly officeFolder: string
}

export type ToEngine =
  | { readonly op: 'call'; readonly id: number; readonly name: TransferCommand; readonly request: unknown }
  | { readonly op: 'cookies'; readonly cookies: readonly unknown[] }
  | { readonly op: 'encrypted'; readonly id: number; readonly text: string }
  /** The way to this user's rows, also when a new one must take the place of the last. */
  | { readonly op: 'rows'; readonly port: unknown }
  | { readonly op: 'backup'; readonly changed: Partial<BackupSurroundings> }
  /** Pauses everything, stores it and ends the thread. `comesBack`: the next one goes on with what is at work now. */
  | { readonly op: 'close'; readonly comesBack: boolean }

export type FromEngine =
  /** `value` is written for a page already. */
  | { readonly op: 'answer'; readonly id: number; readonly value: string | Uint8Array }
  | { readonly op: 'refusal'; readonly id: number; readonly error: TaskError }
  /** A `TransferEvent`, written likewise. */
  | { readonly op: 'event'; readonly event: string }
  /** The service renews the session now and then, and all its requests must go on with the new one. */
  | { readonly op: 'set-cookies'; readonly url: string; readonly lines: readonly string[] }
  /** The cipher is the main process's. */
  | { readonly op: 'encrypt'; readonly id: number; readonly text: string }
  /** Everything is stored. The thread may end much later, when one of its own waits for a disk that doesn't answer. */
  | { readonly op: 'closed' }
