import { Display, textRequest, words32 } from './x11-display.ts'

const CREATE_NOTIFY = 16
const CHANGE_ATTRIBUTES = 2
const EVENT_MASK = 1 << 11
const SUBSTRUCTURE_NOTIFY = 1 << 19
const QUERY_EXTENSION = 98
/** Of the display's extension X-Resource, and what it is asked for there. */
const QUERY_CLIENT_IDS = 4
const PROCESS_ID = 1 << 1

/** Those that programs make for their own messages are smaller, and never seen. */
const LEAST_SIDE = 16

/**
 * The browser shows each new window for a moment, white and where the last one lies, even one that is to begin hidden.
 * Windows that a process makes until the returned function is called are given to `made` before they are seen. That
 * function resolves with the only one there was; null when there were several.
 */
export async function watchNewWindows(
  pid: number,
  made: (id: number) => Promise<void>,
): Promise<() => Promise<number | null>> {
  const display = await Display.open()
  const extension = await display.ask(QUERY_EXTENSION, 0, textRequest('X-Resource'))
  if (!extension[8]) {
    display.close()
    return async () => null
  }
  const resources = extension[9]!
  const found = new Set<number>()
  const heard: Promise<void>[] = []

  async function hear(event: Buffer): Promise<void> {
    const id = event.readUInt32LE(8)
    const owner = await display.ask(resources, QUERY_CLIENT_IDS, words32(1, id, PROCESS_ID))
    if (owner.readUInt32LE(8) === 0 || owner.readUInt32LE(44) !== pid) return
    found.add(id)
    await made(id)
  }

  display.heard = event => {
    const [width, height] = [event.readUInt16LE(16), event.readUInt16LE(18)]
    // Menus and the like are no business of the window manager.
    const isMenu = event[22] !== 0
    if (event[0] !== CREATE_NOTIFY || isMenu || Math.max(width, height) < LEAST_SIDE) return
    heard.push(hear(event).catch(() => {})) // closed again, or the display is gone
  }
  /** All that was told is done by then, and all events from before have come. */
  const caughtUp = () => display.ask(QUERY_EXTENSION, 0, textRequest('X-Resource'))
  display.tell(CHANGE_ATTRIBUTES, 0, words32(display.root, EVENT_MASK, SUBSTRUCTURE_NOTIFY))
  // On a busy machine a window could be made unheard, and that of another opening be taken for it.
  await caughtUp()
  return async () => {
    await caughtUp().catch(() => {})
    await Promise.all(heard)
    display.close()
    const [only = null] = found
    return found.size === 1 ? only : null
  }
}
