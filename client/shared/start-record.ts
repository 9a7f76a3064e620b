import type { EnvConfig } from './env-config.ts'
import type { LogSession } from './tracking/quenta-sdk.ts'

/** What the main process gives a page at its start, besides what the page's address tells. No secrets. */
export interface StartRecord {
  readonly version: string
  /** As Node.js names it. */
  readonly platform: string
  /** Of the shell: what this desktop can do. */
  readonly abilities: Readonly<Record<string, boolean>>
  /** Of a local cloud; absent in production. */
  readonly override?: Partial<EnvConfig>
  /** Of `resolveAppChannel`. */
  readonly appChannel: string
  /** GUID of this device, for pages whose address doesn't hold it. */
  readonly deviceId: string
  /** Where analytics go, for a while, instead of to the usual collector. */
  readonly logSession?: LogSession
  /** With what this window was opened. */
  readonly initData?: unknown
}
