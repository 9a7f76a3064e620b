import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { followLinks } from './follow-links.ts'
import { serviceRequestHook } from './service-requests.ts'

export const links = (main: Main) =>
  ({
    name: 'links',
    handlers: { 'biz.getDeeplinkInfo': () => main.deeplinkHandler.latest },
    start() {
      followLinks(main)
      main.shell.network.addHook(serviceRequestHook())
    },
  }) satisfies Capability
