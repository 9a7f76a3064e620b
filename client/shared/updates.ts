import type { UPDATE_STATUS } from './enumeration.ts'

export interface UpdateInfo {
  readonly version: string
  readonly releaseNotes?: string | readonly string[]
}

/** Where the search for a newer version stands. */
export interface UpdaterStatus {
  readonly status: UPDATE_STATUS
  readonly updateInfo?: UpdateInfo | undefined
  readonly progressInfo?: { readonly percent: number } | undefined
  readonly errorCode?: number | undefined
  /** The system's update service does it all. */
  readonly supportWinUpdater?: boolean
  /** A newer one that was there and didn't start. It isn't offered again. */
  readonly refusedVersion?: string
}

/** What the service has configured for all clients. */
export interface UpdaterConfig {
  /** Versions whose update service is broken; "all" stands for every one. */
  readonly updaterDamageVerList?: readonly string[]
}
