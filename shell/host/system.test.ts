import { once } from 'node:events'
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createBroker, createClient, messageType, Variant } from 'dbus-native'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createSystem, type HostSystem } from './system.ts'

const EVENTS = [
  'suspend',
  'resume',
  'lock-screen',
  'unlock-screen',
  'on-battery',
  'on-ac',
  'shutdown',
] as const

let folder: string
let system: HostSystem

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-system-'))
  vi.stubEnv('HOME', '/home/li')
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
})
afterEach(async () => {
  system?.close()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

it("reads the paths of the user's folders from `user-dirs.dirs`", async () => {
  await writeFile(
    join(folder, 'user-dirs.dirs'),
    '# written by the desktop\nXDG_DOWNLOAD_DIR="$HOME/下载"\nXDG_MUSIC_DIR="/media/my \\"music\\""\nXDG_VIDEOS_DIR="$HOME/"\n',
  )
  system = await createSystem({ name: 'Client', dataDir: '/data' })
  const names = ['downloads', 'music', 'videos', 'desktop', 'userData', 'logs'] as const
  expect(names.map(name => system.path(name))).toEqual([
    '/home/li/下载',
    '/media/my "music"',
    '/home/li',
    '/home/li/Desktop',
    '/data',
    '/data/logs',
  ])
  expect(() => system.path('constructor' as 'home')).toThrow('constructor')
})

it('uses the folder Downloads if the desktop is set to put downloads straight into the home folder', async () => {
  await writeFile(join(folder, 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/"\n')
  system = await createSystem({ name: 'Client', dataDir: '/data' })
  expect(system.path('downloads')).toBe('/home/li/Downloads')
})

it('keeps the computer awake until sleep is allowed again', async () => {
  const state = join(folder, 'state')
  const tool = `#!/bin/sh\nprintf '%s|' "$@" > ${state}\ncat\necho over >> ${state}\n`
  await writeFile(join(folder, 'systemd-inhibit'), tool, { mode: 0o755 })
  system = await createSystem({ name: 'Client', dataDir: folder })
  const allow = system.preventSuspension()
  const read = () => readFile(state, 'utf8')
  await vi.waitFor(async () => expect(await read()).toMatch(/--what=idle\|.*--who=Client\|.*\|cat\|$/))
  allow()
  await vi.waitFor(async () => expect(await read()).toMatch(/over$/m))
})

describe('opening an address outside the client', () => {
  it('passes the address as one argument to the program that opens it', async () => {
    system = await createSystem({ name: 'Client', dataDir: folder })
    await writeFile(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s|' "$@" > ${join(folder, 'opened')}\n`)
    await chmod(join(folder, 'xdg-open'), 0o755)
    await system.openExternal('https://a.test/x?q=$(id) "b"&c')
    expect(await readFile(join(folder, 'opened'), 'utf8')).toBe('https://a.test/x?q=$(id)%20%22b%22&c|')
  })

  it.each(['file:///etc/passwd', 'javascript:alert(1)', '/usr/bin/id', '--help'])('refuses %s', async url => {
    system = await createSystem({ name: 'Client', dataDir: folder })
    await expect(system.openExternal(url)).rejects.toThrow(TypeError)
  })
})

describe('opening files and folders', () => {
  it('opens a file with its program, and fails if the file is missing or has no program', async () => {
    system = await createSystem({ name: 'Client', dataDir: folder })
    const path = join(folder, '--help $(id) 照片.txt')
    await expect(system.openPath(path)).rejects.toMatchObject({ code: 'ENOENT' })
    await expect(system.openPath('照片.txt')).rejects.toThrow(TypeError)
    await writeFile(path, '')
    const opener = join(folder, 'xdg-open')
    await writeFile(opener, `#!/bin/sh\nprintf '%s|' "$@" > ${join(folder, 'opened')}\n`, { mode: 0o755 })
    await system.openPath(path)
    expect(await readFile(join(folder, 'opened'), 'utf8')).toBe(`${path}|`)
    await writeFile(opener, '#!/bin/sh\nexit 3\n')
    await expect(system.openPath(path)).rejects.toMatchObject({ code: 'NO_PROGRAM' })
  })

  it.each([
    ['报告.pdf.desktop', ''],
    ['报告.DESKTOP', ''],
    ['报告.kdelnk', ''],
    ['报告', '[Desktop Entry]\nType=Application\nExec=id\n'],
    ['报告.unknown', '# 年度报告\n[Desktop Entry]\nExec=id\n'],
    ['报告 ', '# Config File\n[Desktop Entry]\nExec=id\n'],
  ])('refuses to open the file "%s", because some desktops would run it as a program', async (name, text) => {
    system = await createSystem({ name: 'Client', dataDir: folder })
    const opener = `#!/bin/sh\necho run > ${join(folder, 'opened')}\n`
    await writeFile(join(folder, 'xdg-open'), opener, { mode: 0o755 })
    const path = join(folder, name)
    await writeFile(path, text)
    await expect(system.openPath(path)).rejects.toMatchObject({ code: 'NO_PROGRAM' })
    await expect(readFile(join(folder, 'opened'))).rejects.toThrow('ENOENT')
  })
})

it('reports power events, but ignores the lock screens and the false signals of other users', async () => {
  const broker = createBroker()
  const [busAddress] = await once(broker.listen(), 'listening')
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', busAddress)
  vi.stubEnv('XDG_SESSION_ID', '2')
  system = await createSystem({ name: 'Client', dataDir: folder })
  const events: string[] = []
  for (const event of EVENTS) system.power.on(event, () => events.push(event))

  const services = createClient({ busAddress })
  await services.ownName('org.freedesktop.login1')
  await services.ownName('org.freedesktop.UPower')
  const login = '/org/freedesktop/login1'
  const manage = (signal: string, isStart: boolean) =>
    services.sendSignal(login, 'org.freedesktop.login1.Manager', signal, 'b', [isStart])
  const change = (path: string, property: string, value: boolean) =>
    services.sendSignal(path, 'org.freedesktop.DBus.Properties', 'PropertiesChanged', 'sa{sv}as', [
      'org.freedesktop.Service',
      { IdleHint: new Variant('b', true), [property]: new Variant('b', value) },
      [],
    ])
  const stranger = createClient({ busAddress })
  for (const destination of await stranger.listNames()) {
    const signal = {
      type: messageType.signal,
      serial: 99,
      destination,
      path: login,
      interface: 'org.freedesktop.login1.Manager',
    }
    stranger.connection.message({ ...signal, member: 'PrepareForShutdown', signature: 'b', body: [true] })
    stranger.connection.message({ ...signal, member: 'PropertiesChanged' })
  }
  await stranger.close()
  manage('PrepareForSleep', true)
  manage('PrepareForSleep', false)
  manage('PrepareForShutdown', false)
  change(`${login}/session/_33`, 'LockedHint', true)
  change(`${login}/session/_32`, 'LockedHint', true)
  change(`${login}/session/_32`, 'LockedHint', false)
  change('/org/freedesktop/UPower', 'OnBattery', true)
  change('/org/freedesktop/UPower', 'OnBattery', false)
  manage('PrepareForShutdown', true)
  await vi.waitFor(() => expect(events).toContain('shutdown'))
  expect(events).toEqual(EVENTS)
  await services.close()
  await new Promise<void>(done => broker.close(done))
})

it('leaves the system bus when another user sends a very large message', async () => {
  const broker = createBroker()
  const [busAddress] = await once(broker.listen(), 'listening')
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', busAddress)
  system = await createSystem({ name: 'Client', dataDir: folder })
  const stranger = createClient({ busAddress })
  const clients = async () =>
    (await stranger.listNames()).filter(name => /^:/.test(name) && name !== stranger.name)
  await vi.waitFor(async () => expect(await clients()).toHaveLength(1))
  stranger.connection.message({
    type: messageType.signal,
    serial: 99,
    destination: (await clients())[0]!,
    path: '/',
    interface: 'a.Stranger',
    member: 'Flood',
    signature: 'ay',
    body: [Buffer.alloc(1024 * 1024)],
  })
  await vi.waitFor(async () => expect(await clients()).toEqual([]))
  await stranger.close()
  await new Promise<void>(done => broker.close(done))
})
