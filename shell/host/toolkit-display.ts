import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { words16 } from './x11-display.ts'

const SOCKETS = '/tmp/.X11-unix/X'
/** The name of the desktop's setting for title buttons. */
const SETTING = Buffer.from('Gtk/DecorationLayout')
const COOKIE_KIND = 'MIT-MAGIC-COOKIE-1'

export interface ToolkitDisplay {
  /** The arguments with which the browser must be started. */
  readonly arguments: readonly string[]
  /** Call this when the browser has ended. */
  close(): void
}

/**
 * Keeps the browser from drawing the desktop's title buttons over our pages. GTK, the browser's toolkit, reads the
 * setting for these buttons from the display, and `browser-settings.ts` can't override it there. So GTK gets a
 * connection to the display in which this setting has another name, which GTK doesn't know.
 */
export async function openToolkitDisplay(): Promise<ToolkitDisplay> {
  const display = process.env['DISPLAY'] ?? ''
  const [, number] = /^(?:unix)?:(\d+)/.exec(display) ?? []
  const ownNumber = randomInt(1000, 1_000_000)
  const server = createServer(toolkit => {
    server.close()
    relay(toolkit, connect(`${SOCKETS}${number}`), findCookie(number!))
  }).unref()
  const close = () => void server.close()
  const nothing = { arguments: [], close }
  if (!number) return nothing // the display is on another machine
  try {
    await once(server.listen(`${SOCKETS}${ownNumber}`), 'listening')
  } catch {
    return nothing // the buttons are ugly, but the client works
  }
  // The browser takes the last of these two displays. GTK takes the first, since it doesn't understand "-display" with
  // a single dash.
  return { arguments: ['--gtk-version=3', `--display=:${ownNumber}`, `-display=${display}`], close }
}

function relay(toolkit: Socket, display: Socket, cookie: Buffer | null): void {
  let isGreeted = false
  toolkit.on('data', (chunk: Buffer) => {
    display.write(isGreeted || !cookie ? chunk : withCookie(chunk, cookie))
    isGreeted = true
  })
  let before = Buffer.alloc(0)
  display.on('data', (chunk: Buffer) => {
    // The name may be split between two chunks, so only its last letter is changed.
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

/**
 * GTK looks for the secret of a display with our number. It finds none, or one that is meant for all displays, as on
 * GNOME with Wayland. The greeting ends with that secret, so the real one takes its place.
 */
function withCookie(greeting: Buffer, cookie: Buffer): Buffer {
  const head = greeting.subarray(0, 6)
  const lengths = words16(COOKIE_KIND.length, cookie.length, 0)
  return Buffer.concat([head, lengths, Buffer.from(`${COOKIE_KIND}\0\0`), cookie])
}

function findCookie(display: string): Buffer | null {
  let rest: Buffer
  try {
    rest = readFileSync(process.env['XAUTHORITY'] || join(homedir(), '.Xauthority'))
  } catch {
    return null // the display requires none
  }
  while (rest.length > 0) {
    rest = rest.subarray(2) // kind of address
    const [, number, kind, cookie] = Array.from({ length: 4 }, () => {
      const end = 2 + rest.readUInt16BE(0)
      const field = rest.subarray(2, end)
      rest = rest.subarray(end)
      return field
    })
    const isFor = number!.length === 0 || String(number) === display
    if (isFor && String(kind) === COOKIE_KIND) return cookie!
  }
  return null
}
