import { perfMark } from '#shared/tracking/index.ts'
import { log } from '../log/loggers.ts'
import type { StartStep } from './steps.ts'

/** What happens once all parts are there, in this order. */
export const startSteps: readonly StartStep[] = [
  { name: 'start mark', run: () => perfMark.mark('app/ready') },
  {
    name: 'links that open no window',
    run: ({ pageMessages, windowManager }) => {
      pageMessages.on('privacy-links', links => windowManager.setPrivacyLinks(links))
    },
  },
  {
    name: 'first window',
    run: async ({ applicationManager }) => {
      await applicationManager.start()
      log.log('[applicationManager.start]')
    },
  },
]
