import { perfMark, startMonitoring } from '#shared/tracking/index.ts'
import { log } from '../log/loggers.ts'
import { getPryxRel, getSubVersion } from '../log/version.ts'
import type { Main } from '../main.ts'
import { type StartStep, stepsOf } from './steps.ts'

/** What happens once all parts are there, in this order. */
export const startSteps = (main: Main): readonly StartStep[] => [
  { name: 'start mark', run: () => perfMark.mark('app/ready') },
  ...stepsOf(main, 'start'),
  {
    name: 'first window',
    run: async ({ applicationManager }) => {
      await applicationManager.start()
      log.log('[applicationManager.start]')
    },
  },
  {
    name: 'monitoring',
    run: ({ shell, device, applicationManager }) =>
      startMonitoring({
        http: shell.network.http,
        runtime: 'main',
        deviceId: device.guid,
        getUid: () => applicationManager.loginStatus.uid?.value ?? '',
        getPageFields: () => ({ bsver: getSubVersion(), w_rel: getPryxRel() }),
      }),
  },
  ...stepsOf(main, 'afterWindow'),
]
