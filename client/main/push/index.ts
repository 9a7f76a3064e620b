import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'

export const push = ({ push, device, windowManager, events }: Main) =>
  ({
    name: 'push channel',
    handlers: {
      'zelt.registerChannelWithWexId': channel => push.register(channel, { device: device.guid }),
      'zelt.registerChannelWithUserId': (channel, userId) => push.register(channel, { user: userId }),
      'zelt.unregisterChannel': channel => push.unregister(channel),
    },
    /** Sends all events of the push channel to all windows. */
    start() {
      push.on('channel-state-changed', state => windowManager.broadcast('zelt:state:changed', state))
      push.on('channel-ping-rtt', rtt => windowManager.broadcast('zelt:ping:rtt', rtt))
      push.on('message-received', message => windowManager.broadcast('zelt:message:received', message))
      events.on('signed-out', () => push.signedOut())
    },
    quit: () => push.disconnect(),
  }) satisfies Capability
