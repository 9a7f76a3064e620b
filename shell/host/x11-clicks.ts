import { Display, textRequest, words16, words32 } from './x11-display.ts'

/** In pixels of the screen. */
export interface RightClick {
  /** Upper left corner of the window that was clicked. */
  readonly window: { readonly x: number; readonly y: number }
  readonly x: number
  readonly y: number
}

const INTERN_ATOM = 16
const GET_PROPERTY = 20
const QUERY_POINTER = 38
const QUERY_EXTENSION = 98
const SELECT_EVENTS = 46
const QUERY_VERSION = 47
const RAW_BUTTON_PRESS = 15
const ALL_MASTER_DEVICES = 1
const RIGHT_BUTTON = 3

/**
 * Tells right clicks on the windows of a process. The browser keeps those on a title area to itself, and no other
 * program is told of them but by the display. Ends with the display; nothing is heard where there is none.
 */
export async function watchRightClicks(
  pid: () => Promise<number>,
  clicked: (click: RightClick) => void,
): Promise<() => void> {
  const display = await Display.open()
  const extension = await display.ask(QUERY_EXTENSION, 0, textRequest('XInputExtension'))
  if (!extension[8]) throw new Error('The display has no XInput')
  const input = extension[9]!
  await display.ask(input, QUERY_VERSION, words16(2, 2))
  const pidAtom = (await display.ask(INTERN_ATOM, 0, textRequest('_NET_WM_PID'))).readUInt32LE(8)

  async function clickedWindow(): Promise<RightClick | null> {
    // From the screen down to the innermost window under the pointer; that of the browser knows its process.
    for (let window = display.root; window; ) {
      const pointer = await display.ask(QUERY_POINTER, 0, words32(window))
      window = pointer.readUInt32LE(12)
      if (!window) return null
      const property = await display.ask(GET_PROPERTY, 0, words32(window, pidAtom, 0, 0, 1))
      if (property.readUInt32LE(16) === 0 || property.readUInt32LE(32) !== (await pid())) continue
      const inside = await display.ask(QUERY_POINTER, 0, words32(window))
      const x = inside.readInt16LE(16)
      const y = inside.readInt16LE(18)
      return { x, y, window: { x: x - inside.readInt16LE(20), y: y - inside.readInt16LE(22) } }
    }
    return null
  }

  display.heard = event => {
    const isPress = event[1] === input && event.readUInt16LE(8) === RAW_BUTTON_PRESS
    if (!isPress || event.readUInt32LE(16) !== RIGHT_BUTTON) return
    void clickedWindow().then(
      click => click && clicked(click),
      () => {}, // the display is gone
    )
  }
  const mask = Buffer.concat([
    words32(display.root),
    words16(1, 0, ALL_MASTER_DEVICES, 1),
    words32(1 << RAW_BUTTON_PRESS),
  ])
  display.tell(input, SELECT_EVENTS, mask)
  return () => display.close()
}
