import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import { HostTray } from './tray.ts'

afterEach(() => vi.unstubAllEnvs())

it.each([
  { why: 'has no message bus', address: undefined },
  { why: 'has lost its message bus', address: 'unix:path=/nowhere/bus' },
  { why: 'has switched its message bus off', address: 'disabled:' },
])('the icon is ignored on a desktop that $why', async ({ address }) => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  vi.stubEnv('XDG_RUNTIME_DIR', undefined)
  const tray = new HostTray('Client', true)
  tray.show('/icon.png')
  await wait(50)
  tray.setMenu([{ label: 'Quit' }])
  expect(tray.isSeen).toBe(false)
  tray.close()
})
