import { truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createClient } from 'dbus-native'
import { expect, it } from 'vitest'
import { activeWindow, desktop, startDisplay } from './support/display.ts'
import { startSignedIn } from './support/main-window.ts'
import { startMessageBus } from './support/message-bus.ts'
import { until } from './support/until.ts'

const MIB = 1024 ** 2

it('the task bar shows the progress of transfers while the main window is closed and the user signed in', async context => {
  await using _display = await startDisplay(1280, 800, context)
  await using bus = await startMessageBus()
  const taskbar = createClient({ busAddress: bus.address })
  let bar: unknown
  taskbar.connection.on('message', ({ member, body = [] }) => {
    if (member === 'Update' && body[0] === 'application://vemlo-cloud-drive.desktop') bar = body[1]
  })
  await taskbar.addMatch("type='signal',interface='com.canonical.Unity.LauncherEntry'")
  const showsHalf = (urgent: boolean) =>
    expect.poll(() => bar).toEqual({ progress: expect.closeTo(0.5, 1), 'progress-visible': true, urgent })
  const showsNothing = () =>
    expect.poll(() => bar).toMatchObject({ 'progress-visible': false, urgent: false })

  await using running = await startSignedIn({ visible: true })
  const { main, cloud } = running
  await main.waitForFunction(() => globalThis.store?.getState().uploadTask.joined)
  const id = await until('the main window', async () => (await activeWindow()).id || null)
  const upload = async (name: string, size: number) => {
    const path = join(cloud.dataDir, name)
    await writeFile(path, name)
    await truncate(path, size)
    await main.evaluate(path => store.dispatch.uploadTask.create({ dirFid: '0', paths: [path] }), path)
  }
  // The first half of the film arrives at once, and the rest never.
  await cloud.steer.post('/faults', { method: 'PUT', times: 4, fault: { delay: 0 } })
  await cloud.steer.post('/faults', { method: 'PUT', times: 0, fault: { held: true } })
  await upload('film.mp4', 30 * MIB)
  await main.waitForFunction(() => store.getState().uploadTask.tasks[0]?.progress)
  await showsNothing()
  desktop('wmctrl', '-i', '-c', id)
  await showsHalf(false)
  await upload('too-large.mp4', 2048 * MIB)
  await showsHalf(true)
  desktop('wmctrl', '-i', '-a', id)
  await showsNothing()

  desktop('wmctrl', '-i', '-c', id)
  await showsHalf(true)
  await main.evaluate(() => void store.dispatch.user.logout())
  await showsNothing()
})
