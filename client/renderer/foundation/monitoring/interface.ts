import { observeRequests, type RequestAttempt } from '#shared/request/index.ts'
import { filterApiLog } from '#shared/tracking/index.ts'
import type { MonitorPlugin } from './plugin.ts'

/** Reports requests and their results to the monitoring. */
export const ombrilInterfacePlugin: MonitorPlugin = {
  pluginVer: '2.0.5',
  init({ report, early }) {
    const hear = (attempt: RequestAttempt) => {
      const record = filterApiLog(attempt)
      if (record) report(record)
    }
    for (const attempt of early.requests) hear(attempt)
    observeRequests(hear)
  },
}
