import type { RequestAttempt } from '#shared/request/index.ts'
import type { MonitorRecord } from '#shared/tracking/index.ts'

/** What happened before the plugins were there. */
export interface EarlySigns {
  readonly events: Event[]
  readonly requests: RequestAttempt[]
}

export interface PluginReporter {
  report(record: MonitorRecord): void
  readonly early: EarlySigns
}

/** Watches one thing about the page, as long as the page lives. */
export interface MonitorPlugin {
  readonly pluginVer: string
  init(reporter: PluginReporter): void
}
