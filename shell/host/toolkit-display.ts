import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { BoundSocket, createServer, type Socket } from 'node:net'
import { connectToDisplay, Display, greetingFor, isSocketFolderSafe, SOCKETS } from './x11-display.ts'

/** The name of the desktop's setting for the buttons in title bars. */
const SETTING = Buffer.from('Gtk/DecorationLayout')

export interface ToolkitDisplay {
  /** The arguments with which the browser must be started. */
  readonly arguments: readonly string[]
  /** Call this when the browser has ended. */
  close(): void
}

/**
 * Keeps the browser from drawing title buttons over our pages. `browser-settings.ts` turns these buttons off, but GTK,
 * the browser's toolkit, prefers the display server's setting. So the client hides that setting from GTK.
 */
export async function openToolkitDisplay(): Promise<ToolkitDisplay> {
  const display = process.env['DISPLAY'] ?? ''
  const [, number] = /^(?:unix)?:(\d+)/.exec(display) ?? []
  const ownNumber = randomInt(1000, 1_000_000)
  const ownSocket = `${SOCKETS}/X${ownNumber}`
  let isTried = false
  const server = createServer(toolkit => {
    if (isTried) server.close()
    toolkit.on('error', () => {}) // a "close" event comes after the error
    connectToDisplay(number!).then(
      display => relay(toolkit, display, greetingFor(number!)),
      () => toolkit.destroy(),
    )
  }).unref()
  let reserved: BoundSocket | null = null
  const close = () => {
    server.close()
    reserved?.[Symbol.dispose]()
  }
  const nothing = { arguments: [], close }
  if (!number) return nothing // the display is on another machine
  try {
    // Whoever takes the place of our socket could make GTK load harmful code.
    if (!isSocketFolderSafe()) return nothing
    // GTK tries the abstract socket of this name before the socket file. Another user could create the abstract socket,
    // and make GTK load harmful code. So the client reserves it.
    const name = { path: `\0${ownSocket}` }
    reserved = new BoundSocket(name as object) // the types of Node.js don't have `path` yet
    // Other users of this machine must not reach the display. So the socket is closed to them from its first moment.
    const umask = process.umask(0o077)
    const listening = once(server.listen(ownSocket), 'listening')
    process.umask(umask)
    await listening
    // If GTK can't connect to its display, the browser doesn't start. So the connection is tried first.
    const trial = await Display.open(`:${ownNumber}`)
    trial.close()
    isTried = true
  } catch {
    close()
    return nothing // the title buttons are ugly, but the client works
  }
  // GTK reads only "--display": the client's own display. The rest of the browser reads both arguments and uses the
  // last one: the user's display.
  return { arguments: ['--gtk-version=3', `--display=:${ownNumber}`, `-display=${display}`], close }
}

/**
 * Passes all data between GTK and the user's display. GTK doesn't know the secret of this display. So GTK's first
 * message is replaced with `greeting`, which contains the secret.
 */
function relay(toolkit: Socket, display: Socket, greeting: Buffer): void {
  toolkit.once('data', () => {
    display.write(greeting)
    toolkit.on('data', (chunk: Buffer) => display.write(chunk))
  })
  let before = Buffer.alloc(0)
  display.on('data', (chunk: Buffer) => {
    // Changes the last letter of the setting's name, so that GTK doesn't find the setting. GTK may already have
    // received the other letters.
    const all = Buffer.concat([before, chunk])
    const at = all.indexOf(SETTING)
    if (at !== -1) chunk[at + SETTING.length - 1 - before.length] = 0x5f
    before = all.subarray(1 - SETTING.length)
    toolkit.write(chunk)
  })
  display.on('error', () => {}) // a "close" event comes after the error
  display.on('close', () => toolkit.destroy())
  toolkit.on('close', () => display.destroy())
  if (toolkit.destroyed) display.destroy()
}
