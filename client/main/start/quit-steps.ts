import type { QuitStep } from './steps.ts'

export const quitSteps: readonly QuitStep[] = [
  {
    name: 'databases',
    run: ({ dbManager }) => dbManager.startOrStopDB({ isLogout: true, logoutReason: 'shutdown' }),
  },
  { name: 'helper server', run: ({ serverWorker }) => serverWorker.kill() },
  { name: 'push channel', run: ({ push }) => push.disconnect() },
  { name: 'transfers', run: ({ transfers }) => transfers.stop() },
]
