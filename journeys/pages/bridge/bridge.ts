import type { BridgeChannel } from '#shared/bridge-messages.ts'
import { shell } from '#shell/page'
import { bridge } from '../../../client/renderer/foundation/bridge.ts'
import { onStartData } from '../../../client/renderer/foundation/start-data.ts'

// Tests open this page in place of the client's windows. Through it, a test calls the main process as a window does.
const heard: Partial<Record<BridgeChannel, unknown[]>> = {}
for (const channel of [
  'browser:toTab',
  'user:update',
  'user:preference:change',
  'app:loginStatus:change',
  'biz:mainVisibilityChange',
  'evokeApp:dispatch',
  'system:activate',
] as const) {
  bridge.on(channel, payload => {
    heard[channel] = [...(heard[channel] ?? []), payload]
  })
}
onStartData(data => {
  heard['browser:init'] = [...(heard['browser:init'] ?? []), data]
})

declare global {
  var client: { shell: typeof shell; bridge: typeof bridge; heard: typeof heard }
}
globalThis.client = { shell, bridge, heard }
