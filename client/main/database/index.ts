import { flushMonitoring } from '#shared/tracking/index.ts'
import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'

export const databases = ({ dbManager }: Main) =>
  ({
    name: 'databases',
    handlers: {
      // What goes to the page is already serialised, which the table's type can't tell.
      'db:sqlCall': request => dbManager.sqlCall(request) as never,
    },
    async quit() {
      await dbManager.startOrStopDB({ isLogout: true, logoutReason: 'shutdown' })
      // Leaves while the windows close; nobody waits for it.
      void flushMonitoring()
    },
  }) satisfies Capability
