import { once } from 'node:events'
import { createBroker } from 'dbus-native'
import { vi } from 'vitest'

/**
 * Starts a message bus like that of a desktop. The clients that this test starts use it. Call this after `startDisplay`,
 * which switches the bus off.
 */
export async function startMessageBus() {
  const broker = createBroker()
  const [address] = await once(broker.listen(), 'listening')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  return {
    address: address as string,
    async [Symbol.asyncDispose]() {
      vi.unstubAllEnvs()
      await new Promise<void>(done => broker.close(done))
    },
  }
}
