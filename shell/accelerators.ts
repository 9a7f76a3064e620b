// Every key combination is converted to one form, "Ctrl+Alt+Shift+Meta+Q" with the modifiers in this order. So
// combinations from menus and from any keyboard can be compared.

export interface KeyPress {
  readonly key: string
  readonly code: string
  readonly ctrlKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
  readonly metaKey: boolean
}

const MODIFIERS = ['Ctrl', 'Alt', 'Shift', 'Meta'] as const

const NAMES: Readonly<Record<string, string>> = {
  control: 'Ctrl',
  ctrl: 'Ctrl',
  alt: 'Alt',
  option: 'Alt',
  altgr: 'Alt',
  shift: 'Shift',
  meta: 'Meta',
  super: 'Meta',
  cmd: 'Meta',
  command: 'Meta',
  esc: 'Escape',
  return: 'Enter',
  space: ' ',
  plus: '+',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
}

/** "CmdOrCtrl+q" is "Ctrl+Q", and "Meta+Q" on a Mac. */
export function normalAccelerator(text: string, mac = false): string {
  const parts = text.replace(/\+\+$/, '+Plus').split('+')
  const names = parts.map(part => {
    const name = part.trim().toLowerCase()
    if (/^(cmd|command)orc(on)?tr(o)?l$/.test(name)) return mac ? 'Meta' : 'Ctrl'
    return NAMES[name] ?? (part.trim().length === 1 ? part.trim().toUpperCase() : capital(part.trim()))
  })
  const key = names.pop()!
  return [...MODIFIERS.filter(modifier => names.includes(modifier)), key].join('+')
}

/** The combination that a keydown event stands for; null while only modifiers are down. */
export function pressedAccelerator(event: KeyPress): string | null {
  if (['Control', 'Alt', 'AltGraph', 'Shift', 'Meta'].includes(event.key)) return null
  const held = { Ctrl: event.ctrlKey, Alt: event.altKey, Shift: event.shiftKey, Meta: event.metaKey }
  return [...MODIFIERS.filter(modifier => held[modifier]), keyOf(event)].join('+')
}

/** Returns the text that a menu shows for this key combination. */
export function acceleratorText(accelerator: string): string {
  return accelerator
    .replace(/\+?Meta\+/, '+⌘')
    .replace(/^\+/, '')
    .replace('Escape', 'Esc')
    .replace(/Arrow(Up|Down|Left|Right)$/, (_, way: string) => ARROWS[way]!)
    .replace(/ $/, '空格')
}

const ARROWS: Readonly<Record<string, string>> = { Up: '↑', Down: '↓', Left: '←', Right: '→' }

/**
 * A key that writes "α" or "!" gets its name from its place on the keyboard: "A" or "1". So key combinations work with
 * every keyboard layout.
 */
function keyOf(event: KeyPress): string {
  const place = /^(?:Key|Digit)(.)$/.exec(event.code)?.[1]
  if (place && !/^[a-z]$/i.test(event.key)) return place
  return event.key.length === 1 ? event.key.toUpperCase() : event.key
}

function capital(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1)
}
