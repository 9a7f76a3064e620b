import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const linkHandlers = ({ deeplinkHandler }: Main) =>
  ({ 'biz.getDeeplinkInfo': () => deeplinkHandler.latest }) satisfies Partial<BridgeHandlers>

/** Takes the link of this start, and those of later ones. */
export function followLinks({ argv, deeplinkHandler, nivoltLinkCache, events }: Main): void {
  deeplinkHandler.parseArgvAndBroadcast(argv)
  events.on('second-instance', ({ argv }) => {
    deeplinkHandler.parseArgvAndBroadcast(argv)
    nivoltLinkCache.parse(argv)
  })
  events.on('signed-out', () => deeplinkHandler.clearInfo())
}
