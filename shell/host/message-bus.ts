import { createClient, type MessageBus } from 'dbus-native'

/** Connects to the bus on which the programs of the desktop speak with each other; null if there is none. */
export function openSessionBus(): MessageBus | null {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder = '/nowhere' } = process.env
  return openBus(address || `unix:path=${folder}/bus`)
}

/** Connects to the bus of the system's own services; null if there is none. */
export function openSystemBus(): MessageBus | null {
  return openBus(process.env['DBUS_SYSTEM_BUS_ADDRESS'] || 'unix:path=/run/dbus/system_bus_socket')
}

function openBus(busAddress: string): MessageBus | null {
  try {
    const bus = createClient({ busAddress })
    bus.connection.on('error', () => {}) // all calls fail, too
    return bus
  } catch {
    return null // the user has switched the bus off
  }
}
