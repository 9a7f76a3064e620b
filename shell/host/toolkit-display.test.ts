import { once } from 'node:events'
import fs, { readdirSync, statSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { connect, createServer, type Socket } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { createSocketFolder } from './test-socket-folder.ts'
import { openToolkitDisplay } from './toolkit-display.ts'
import { Display, SOCKETS } from './x11-display.ts'

const NUMBER = 2_000_000 + process.pid
const COOKIE = 'sixteen letters!'
/** The shortest answer by which a display accepts a connection. */
const ACCEPTED = Buffer.from([1, 0, 0, 0, 0, 0, 10, 0, ...Buffer.alloc(40)])

/**
 * The first message from GTK, the browser's toolkit, to the display server. `cookie` is the secret with which GTK tries
 * to connect. It is empty if GTK has found no secret.
 */
const greeting = (cookie: string) =>
  cookie ? `l\0\x0b\0\0\0\x12\0\x10\0\0\0MIT-MAGIC-COOKIE-1\0\0${cookie}` : 'l\0\x0b\0\0\0\0\0\0\0\0\0'

function authority(machine: string, display: string, cookie: string): Buffer {
  const fields = [machine, display, 'MIT-MAGIC-COOKIE-1', cookie]
  const lengths = fields.map(field => Buffer.from([0, field.length]))
  return Buffer.concat([
    Buffer.from([1, 0]),
    ...fields.flatMap((field, at) => [lengths[at]!, Buffer.from(field)]),
  ])
}

beforeAll(createSocketFolder)

it.each([
  { found: 'no secret', cookie: '' },
  { found: 'a wrong secret', cookie: 'sixteen others!!' },
])(
  'lets GTK use the display even with $found, but hides the setting for title buttons',
  async ({ cookie }) => {
    const folder = await mkdtemp(join(tmpdir(), 'display-'))
    const file = join(folder, 'authority')
    const secrets = [
      authority(hostname(), '0', 'of another display'),
      authority('old-name', `${NUMBER}`, 'of another machine'),
      authority(hostname(), `${NUMBER}`, COOKIE),
    ]
    await writeFile(file, Buffer.concat(secrets))
    vi.stubEnv('XAUTHORITY', file)
    vi.stubEnv('DISPLAY', `:${NUMBER}.0`)
    const display = createServer().listen(`${SOCKETS}/X${NUMBER}`)
    onTestFinished(async () => {
      vi.unstubAllEnvs()
      display.close()
      await rm(folder, { recursive: true })
    })
    await once(display, 'listening')
    display.once('connection', trial => trial.once('data', () => trial.write(ACCEPTED)))

    const { arguments: words, close } = await openToolkitDisplay()
    expect(words).toContain(`-display=:${NUMBER}.0`)
    const own = words.find(word => word.startsWith('--display='))!.split(':')[1]
    const toolkit = connect(`${SOCKETS}/X${own}`)
    toolkit.write(greeting(cookie))
    const [server]: Socket[] = await once(display, 'connection')
    const [received] = await once(server!, 'data')
    expect(String(received)).toBe(greeting(COOKIE))

    let heard = ''
    toolkit.on('data', chunk => {
      heard += chunk
    })
    server!.write('Gtk/FontName Gtk/Decor')
    await vi.waitUntil(() => heard)
    server!.write('ationLayout Gtk/Modules')
    await vi.waitUntil(() => heard.endsWith('Modules'))
    expect(heard).toBe('Gtk/FontName Gtk/DecorationLayou_ Gtk/Modules')
    server!.destroy()
    await once(toolkit, 'close')
    close()
  },
)

it('reserves the socket name that GTK tries first, so that no other user can take it', async () => {
  vi.stubEnv('DISPLAY', `:${NUMBER}`)
  const display = createServer(trial => trial.once('data', () => trial.write(ACCEPTED)))
  display.listen(`${SOCKETS}/X${NUMBER}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    display.close()
  })
  await once(display, 'listening')
  const { arguments: words, close } = await openToolkitDisplay()
  const own = words.find(word => word.startsWith('--display='))!.split(':')[1]
  // GTK tries the abstract socket, whose name begins with "\0", before the socket file.
  const name = `\0${SOCKETS}/X${own}`
  const [refusal] = await once(connect(name), 'error')
  expect(refusal).toMatchObject({ code: 'ECONNREFUSED' })
  const [failure] = await once(createServer().listen(name), 'error')
  expect(failure).toMatchObject({ code: 'EADDRINUSE' })
  close()
})

it('lets no other user connect to the socket for GTK, not even in its first moment', async () => {
  vi.stubEnv('DISPLAY', `:${NUMBER}`)
  const umask = process.umask(0)
  const display = createServer(trial => trial.once('data', () => trial.write(ACCEPTED)))
  display.listen(`${SOCKETS}/X${NUMBER}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    process.umask(umask)
    display.close()
  })
  await once(display, 'listening')
  const opening = openToolkitDisplay()
  const stateOf = (name: string) => statSync(join(SOCKETS, name), { throwIfNoEntry: false })
  const modes = new Map(readdirSync(SOCKETS).map(name => [name, stateOf(name)?.mode]))
  const { arguments: words, close } = await opening
  const own = words.find(word => word.startsWith('--display='))!.split(':')[1]
  expect(modes.get(`X${own}`)! & 0o777).toBe(0o700)
  expect(process.umask()).toBe(0)
  close()
})

it('trusts no socket file if another user owns the folder, and still reaches the display', async () => {
  vi.stubEnv('DISPLAY', `:${NUMBER}`)
  const stat = vi.spyOn(fs, 'statSync').mockReturnValue({ uid: 12345 } as fs.Stats & fs.BigIntStats)
  syncBuiltinESMExports()
  const display = createServer(program => program.once('data', () => program.write(ACCEPTED)))
  display.listen(`\0${SOCKETS}/X${NUMBER}`)
  const stranger = createServer(program => void strangers.push(program)).listen(`${SOCKETS}/X${NUMBER}`)
  const strangers: Socket[] = []
  onTestFinished(() => {
    vi.unstubAllEnvs()
    stat.mockRestore()
    syncBuiltinESMExports()
    display.close()
    stranger.close()
  })
  await Promise.all([once(display, 'listening'), once(stranger, 'listening')])
  const program = await Display.open()
  program.close()
  expect((await openToolkitDisplay()).arguments).toEqual([])
  expect(strangers).toEqual([])
})

it('adds no arguments for the browser if the X server refuses connections', async () => {
  vi.stubEnv('DISPLAY', `:${NUMBER}`)
  const display = createServer(socket => socket.destroy()).listen(`${SOCKETS}/X${NUMBER}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    display.close()
  })
  await once(display, 'listening')
  const { arguments: words, close } = await openToolkitDisplay()
  expect(words).toEqual([])
  close()
})
