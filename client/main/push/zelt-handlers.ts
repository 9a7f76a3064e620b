import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import type { Main } from '../main.ts'

export const zeltHandlers = ({ push, device }: Main) =>
  ({
    'zelt.registerChannelWithWexId': channel => push.register(channel, { device: device.guid }),
    'zelt.registerChannelWithUserId': (channel, userId) => push.register(channel, { user: userId }),
    'zelt.unregisterChannel': channel => push.unregister(channel),
  }) satisfies Partial<BridgeHandlers>

/** Windows hear of everything that comes. */
export function relayPush({ push, windowManager, events }: Main): void {
  push.on('channel-state-changed', state => windowManager.broadcast('zelt:state:changed', state))
  push.on('channel-ping-rtt', rtt => windowManager.broadcast('zelt:ping:rtt', rtt))
  push.on('message-received', message => windowManager.broadcast('zelt:message:received', message))
  events.on('signed-out', () => push.signedOut())
}
