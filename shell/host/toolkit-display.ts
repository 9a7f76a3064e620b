import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { Display, greetingFor } from './x11-display.ts'

const SOCKETS = '/tmp/.X11-unix/X'
/** The name of the desktop's setting for title buttons. */
const SETTING = Buffer.from('Gtk/DecorationLayout')

export interface ToolkitDisplay {
  /** The arguments with which the browser must be started. */
  readonly arguments: readonly string[]
  /** Call this when the browser has ended. */
  close(): void
}

/**
 * Keeps the browser from drawing the buttons of a title bar over our pages. GTK, the browser's toolkit, gets the
 * setting for these buttons from the display server. So the client passes on all data from the display server to GTK,
 * but changes the name of this setting. GTK then doesn't find the setting.
 */
export async function openToolkitDisplay(): Promise<ToolkitDisplay> {
  const display = process.env['DISPLAY'] ?? ''
  const [, number] = /^(?:unix)?:(\d+)/.exec(display) ?? []
  const ownNumber = randomInt(1000, 1_000_000)
  let isTried = false
  const server = createServer(toolkit => {
    if (isTried) server.close()
    relay(toolkit, connect(`${SOCKETS}${number}`), greetingFor(number!))
  }).unref()
  const close = () => void server.close()
  const nothing = { arguments: [], close }
  if (!number) return nothing // the display is on another machine
  try {
    await once(server.listen(`${SOCKETS}${ownNumber}`), 'listening')
    // Other users of this machine must not reach the display.
    chmodSync(`${SOCKETS}${ownNumber}`, 0o600)
    // If GTK can't connect to its display, the browser doesn't start. So the connection is tried first.
    const trial = await Display.open(`:${ownNumber}`)
    trial.close()
    isTried = true
  } catch {
    close()
    return nothing // the title buttons are ugly, but the client works
  }
  // GTK must use our own display, and the rest of the browser must use the user's display. So the arguments name both,
  // ours first. The browser uses the last one. GTK doesn't understand "-display" with a single dash, so GTK uses the
  // first one.
  return { arguments: ['--gtk-version=3', `--display=:${ownNumber}`, `-display=${display}`], close }
}

/**
 * Passes all data between GTK and the user's display. GTK's first message must contain the secret of that display, but
 * GTK doesn't know it. So `greeting`, which contains the secret, is sent instead of that message.
 */
function relay(toolkit: Socket, display: Socket, greeting: Buffer): void {
  toolkit.once('data', () => {
    display.write(greeting)
    toolkit.on('data', (chunk: Buffer) => display.write(chunk))
  })
  let before = Buffer.alloc(0)
  display.on('data', (chunk: Buffer) => {
    // Changes the name of the setting for title buttons, so that GTK doesn't find the setting. If the name is split
    // between two chunks of data, GTK has already received the first letters. So the last letter is changed.
    const all = Buffer.concat([before, chunk])
    const at = all.indexOf(SETTING)
    if (at !== -1) chunk[at + SETTING.length - 1 - before.length] = 0x5f
    before = all.subarray(1 - SETTING.length)
    toolkit.write(chunk)
  })
  for (const [one, other] of [
    [toolkit, display],
    [display, toolkit],
  ] as const) {
    one.on('error', () => {}) // "close" follows
    one.on('close', () => other.destroy())
  }
}
