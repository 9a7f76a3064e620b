import { setTimeout as wait } from 'node:timers/promises'
import { createClient, defineInterface } from 'dbus-native'
import { expect, it, vi } from 'vitest'
import { startTestCloud } from '../cloud/testing.ts'
import { startClient } from './support/client.ts'
import { activeWindow, desktop, skipsTaskbar, startDisplay } from './support/display.ts'
import { startMessageBus } from './support/message-bus.ts'
import { until } from './support/until.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'

it('a closed window waits in the tray, or in the task bar if there is no tray', async context => {
  await using _display = await startDisplay(1280, 800, context)
  await using bus = await startMessageBus()
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE')
  const cloud = await startTestCloud()
  context.onTestFinished(() => cloud.close())
  await using _client = await startClient({ dataDir: cloud.dataDir, visible: true })
  const pings = async () => (await cloud.steer.get('/records', { kind: 'ping' })).body.length
  const id = await until('the window', async () => (await activeWindow()).id || null)
  const isOpen = async () => (await activeWindow()).id === id && !(await skipsTaskbar(id))
  const waitsInTray = async () => (await activeWindow()).id !== id && (await skipsTaskbar(id))
  const waitsInTaskbar = async () => (await activeWindow()).id !== id && !(await skipsTaskbar(id))

  desktop('wmctrl', '-i', '-c', id)
  await until('the closed window', waitsInTaskbar)
  const { icon, menu, panel } = await addTray(bus.address)
  await until('the window to leave the task bar for the tray', waitsInTray)
  expect(await icon.$props.$all()).toMatchObject({ IconName: 'icon_win', ToolTip: ['', [], 'Vemlo网盘', ''] })
  await icon.Activate(0, 0)
  await icon.Activate(0, 0)
  await until('the window after a double click on the icon', isOpen)
  await until('the reports of the start and of the click', async () => (await pings()) === 2)
  await wait(500) // otherwise the next click would belong to the double click
  await icon.Activate(0, 0)
  await until('the window to hide after another click', waitsInTray)

  const [, [, , entries]] = await menu.GetLayout(0, -1, [])
  const texts = entries.map(([, { label, type }]: [number, Record<string, string>]) => label ?? type)
  expect(texts).toEqual(['打开Vemlo网盘', 'separator', '本地文件嗅探', 'separator', '设置', '退出'])
  await menu.Event(entries[0][0], 'clicked', ['i', 0], 0)
  await until('the window after a click in the menu', isOpen)

  desktop('wmctrl', '-i', '-c', id)
  await until('the closed window', waitsInTray)
  await panel.release()
  await until('the window in the task bar', waitsInTaskbar)
})

/** Adds a tray. Resolves when the client has shown its icon there. */
async function addTray(busAddress: string) {
  const bus = createClient({ busAddress })
  const registered = Promise.withResolvers<string>()
  const watcher = defineInterface({
    name: WATCHER,
    properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', value: true } },
    methods: {
      RegisterStatusNotifierItem: { in: { name: 's' }, handler: ({ name }) => registered.resolve(name) },
    },
  })
  await bus.export('/StatusNotifierWatcher', watcher)
  const panel = await bus.ownName('org.kde.StatusNotifierHost-1')
  await bus.ownName(WATCHER)
  const name = await registered.promise
  const icon = await bus.proxy(name, '/StatusNotifierItem')
  return { icon, menu: await bus.proxy(name, (await icon.$props['Menu']) as string), panel }
}
