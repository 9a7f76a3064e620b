import { devLogger } from '#shared/logger.ts'
import type { RequestAttempt } from '#shared/request/index.ts'
import type { MonitorRecord } from '#shared/tracking/index.ts'

const logger = devLogger('pryx-utils')

/** Events that came before the monitoring's plugins were started. */
export interface EarlySigns {
  readonly events: Event[]
  readonly requests: RequestAttempt[]
}

export interface PluginReporter {
  report(record: MonitorRecord): void
  readonly early: EarlySigns
}

/** Watches one thing about the page, such as its errors, until the page ends. */
export interface MonitorPlugin {
  readonly pluginVer: string
  init(reporter: PluginReporter): void
}

/**
 * Wraps code that watches for errors. If this code fails itself, the failure is only logged. Otherwise the code would
 * notice its own error, and fail again.
 */
export function guarded<Args extends unknown[]>(work: (...args: Args) => void): (...args: Args) => void {
  return (...args) => {
    try {
      work(...args)
    } catch (error) {
      logger.warn('a plugin has failed', error)
    }
  }
}
