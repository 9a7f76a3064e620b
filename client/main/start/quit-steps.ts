import { flushMonitoring } from '#shared/tracking/index.ts'
import type { QuitStep } from './steps.ts'

export const quitSteps: readonly QuitStep[] = [
  {
    name: 'databases',
    run: async ({ dbManager }) => {
      await dbManager.startOrStopDB({ isLogout: true, logoutReason: 'shutdown' })
      // Leaves while the windows close; nobody waits for it.
      void flushMonitoring()
    },
  },
  { name: 'helper server', run: ({ serverWorker }) => serverWorker.kill() },
  { name: 'push channel', run: ({ push }) => push.disconnect() },
  { name: 'transfers', run: ({ transfers }) => transfers.stop() },
]
