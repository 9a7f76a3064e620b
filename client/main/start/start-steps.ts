import { perfMark, startMonitoring } from '#shared/tracking/index.ts'
import { followLinks } from '../links/link-handlers.ts'
import { serviceRequestHook } from '../links/service-requests.ts'
import { log } from '../log/loggers.ts'
import { getPryxRel, getSubVersion } from '../log/version.ts'
import { setUpMenu } from '../menu/menu-builder.ts'
import { relayPush } from '../push/zelt-handlers.ts'
import { followSession } from '../transfers/transfer-handlers.ts'
import type { StartStep } from './steps.ts'

/** What happens once all parts are there, in this order. */
export const startSteps: readonly StartStep[] = [
  { name: 'start mark', run: () => perfMark.mark('app/ready') },
  { name: 'links', run: followLinks },
  { name: 'requests to the service', run: ({ shell }) => void shell.network.addHook(serviceRequestHook()) },
  { name: 'push channel', run: relayPush },
  { name: 'transfers', run: followSession },
  { name: 'menu', run: setUpMenu },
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
  { name: 'helper server', run: ({ serverWorker }) => serverWorker.init(2000) },
]
