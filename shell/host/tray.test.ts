import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { HostTray } from './tray.ts'

it.each([
  { why: 'has no message bus', address: null },
  { why: 'has lost its message bus', address: 'unix:path=/nowhere/bus' },
  { why: 'has switched its message bus off', address: 'disabled:' },
])('the icon is ignored on a desktop that $why', async ({ address }) => {
  const tray = new HostTray('Client', address)
  tray.show('/icon.png')
  await wait(50)
  tray.setMenu([{ label: 'Quit' }])
  expect(tray.isSeen).toBe(false)
  tray.close()
})
