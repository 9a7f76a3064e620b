import type { QuitStep } from './steps.ts'

export const quitSteps: readonly QuitStep[] = [
  {
    name: 'databases',
    run: ({ dbManager }) => dbManager.startOrStopDB({ isLogout: true, logoutReason: 'shutdown' }),
  },
  { name: 'settings', run: ({ stores }) => stores.flush() },
]
