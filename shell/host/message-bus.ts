import { type ConnectionOptions, createClient, type MessageBus } from 'dbus-native'

/**
 * The largest message that the client reads from the system bus, in bytes. There, every user of this computer can send
 * messages to the client. Reading a very large one would block the client for seconds, so it ends the connection instead.
 */
const LARGEST_SYSTEM_MESSAGE = 64 * 1024

/** Connects to the bus on which the programs of the desktop speak with each other; null if there is none. */
export function openSessionBus(): MessageBus | null {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder = '/nowhere' } = process.env
  return openBus({ busAddress: address || `unix:path=${folder}/bus` })
}

/** Connects to the bus of the system's own services; null if there is none. */
export function openSystemBus(): MessageBus | null {
  const busAddress = process.env['DBUS_SYSTEM_BUS_ADDRESS'] || 'unix:path=/run/dbus/system_bus_socket'
  return openBus({ busAddress, maxMessageSize: LARGEST_SYSTEM_MESSAGE })
}

function openBus(options: ConnectionOptions): MessageBus | null {
  try {
    const bus = createClient(options)
    bus.connection.on('error', () => {}) // all calls fail, too
    return bus
  } catch {
    return null // the user has switched the bus off
  }
}
