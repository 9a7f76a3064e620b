import { flushMonitoring } from '#shared/tracking/index.ts'
import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'

export const databases = ({ dbManager }: Main) =>
  ({
    name: 'databases',
    handlers: {
      // The answer is already serialised for the page. It needs a cast, since the type of the handlers expects a plain
      // value.
      'db:sqlCall': request => dbManager.sqlCall(request) as never,
    },
    async quit() {
      await dbManager.startOrStopDB({ isLogout: true, logoutReason: 'shutdown' })
      // Don't wait for the reports to monitoring. They are sent while the client's windows close.
      void flushMonitoring()
    },
  }) satisfies Capability
