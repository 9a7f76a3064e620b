import { Display, textRequest, words32 } from './x11-display.ts'

const CREATE_NOTIFY = 16
const CHANGE_ATTRIBUTES = 2
const EVENT_MASK = 1 << 11
const SUBSTRUCTURE_NOTIFY = 1 << 19
const QUERY_EXTENSION = 98
/** Of the display's extension X-Resource, and what it is asked for there. */
const QUERY_CLIENT_IDS = 4
const PROCESS_ID = 1 << 1

/**
 * The browser shows each new window for a moment, white and where the last one lies, even one that is to begin hidden.
 * Windows that a process makes until the returned function is called are given to `made` before they are seen.
 */
export async function watchNewWindows(pid: number, made: (id: number) => Promise<void>): Promise<() => void> {
  const display = await Display.open()
  const extension = await display.ask(QUERY_EXTENSION, 0, textRequest('X-Resource'))
  if (!extension[8]) {
    display.close()
    return () => {}
  }
  const resources = extension[9]!

  async function hear(event: Buffer): Promise<void> {
    const id = event.readUInt32LE(8)
    // Menus and the like are no business of the window manager.
    const isMenu = event[22] !== 0
    if (isMenu) return
    const owner = await display.ask(resources, QUERY_CLIENT_IDS, words32(1, id, PROCESS_ID))
    if (owner.readUInt32LE(8) > 0 && owner.readUInt32LE(44) === pid) await made(id)
  }

  display.heard = event => {
    if (event[0] === CREATE_NOTIFY) hear(event).catch(() => {}) // closed again, or the display is gone
  }
  display.tell(CHANGE_ATTRIBUTES, 0, words32(display.root, EVENT_MASK, SUBSTRUCTURE_NOTIFY))
  return () => display.close()
}
