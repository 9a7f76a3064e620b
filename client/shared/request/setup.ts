import { envConfig } from '../env-config.ts'
import type { HttpPort } from './http-port.ts'

export interface RequestSettings {
  readonly http: HttpPort
  /** Takes the repeated attempts, so that they don't wait for the same broken connection. */
  readonly fallback?: HttpPort
  /** Takes those of which there are thousands, so that this thread has time for its own work. */
  readonly many?: HttpPort
  /** As the service knows it: "win32", "darwin" or "linux". */
  readonly platform: string
  /** Asked only after a request that got no answer. */
  readonly isOnline?: () => boolean
  /**
   * The session has ended. Given by whoever can sign the user out, the main window; called once, however many
   * requests notice it.
   */
  readonly onSessionEnded?: () => unknown
  /** The service wants a phone number bound first. Gets the address and the body of the request it refused. */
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
  // A service on this computer is there without any network.
  if (new URL(envConfig.cloudDriveUrl).hostname.endsWith('.localhost')) return true
  // Only pages know it; elsewhere the port's "OFFLINE" tells.
  return (globalThis.navigator as { onLine?: boolean } | undefined)?.onLine !== false
}
