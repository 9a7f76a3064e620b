import type { EnvConfig } from '../env-config.ts'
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
}

export type ToEngine =
  | { readonly op: 'call'; readonly id: number; readonly name: TransferCommand; readonly request: unknown }
  | { readonly op: 'cookies'; readonly cookies: readonly unknown[] }
  | { readonly op: 'encrypted'; readonly id: number; readonly text: string }
  /** Pauses everything, stores it and ends the thread. */
  | { readonly op: 'close' }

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
