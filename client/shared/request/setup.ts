import { envConfig } from '../env-config.ts'
import type { HttpPort } from './http-port.ts'

export interface RequestSettings {
  readonly http: HttpPort
  /** Sends repeated attempts over another connection, in case the first connection is broken. */
  readonly fallback?: HttpPort
  /** Sends the requests marked `many` from other threads, so that this thread has time for its own work. */
  readonly many?: HttpPort
  /** The name that the service uses for the system: "win32", "darwin" or "linux". */
  readonly platform: string
  /** Whether the computer has a network. Called only after a request that got no answer. */
  readonly isOnline?: () => boolean
  /** Called once when the service has ended the session, even if several requests fail. */
  readonly onSessionEnded?: () => unknown
  /**
   * Called when the service has refused a request because the user must first add a phone number. `url` and `data` are
   * the address and the body of that request.
   */
  readonly onNeedRealName?: (url: string, data: any) => void
}

let settings: RequestSettings | undefined

/** The product and platform, in the query of every request. */
export const driveQueryParams = { pr: 'VemloBrowser', fr: 'pc', sys: '' }

/** Called once in each page, thread or process, before its first request. */
export function configureRequests(given: RequestSettings): void {
  settings = given
  driveQueryParams.sys = given.platform
}

export function requestSettings(): RequestSettings {
  if (!settings) throw new Error('configureRequests has not been called here')
  return settings
}

export function isOnline(): boolean {
  if (settings?.isOnline) return settings.isOnline()
  // A service on this computer can be reached without a network, so the client counts as online.
  if (new URL(envConfig.cloudDriveUrl).hostname.endsWith('.localhost')) return true
  // Only pages know from `onLine` whether there is a network. Threads and processes always count as online. If there is
  // no network, their requests fail with the code "OFFLINE".
  return (globalThis.navigator as { onLine?: boolean } | undefined)?.onLine !== false
}
