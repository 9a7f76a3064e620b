import { expect, it } from 'vitest'
import { type KeyPress, normalAccelerator, pressedAccelerator } from './accelerators.ts'

const press = (key: string, code: string, held: Partial<KeyPress> = {}): KeyPress => ({
  key,
  code,
  ctrlKey: false,
  altKey: false,
  shiftKey: false,
  metaKey: false,
  ...held,
})

it.each([
  { written: 'CmdOrCtrl+Q', pressed: press('q', 'KeyQ', { ctrlKey: true }) },
  { written: 'CommandOrControl+Shift+z', pressed: press('Z', 'KeyZ', { ctrlKey: true, shiftKey: true }) },
  { written: 'Shift+Ctrl+1', pressed: press('!', 'Digit1', { ctrlKey: true, shiftKey: true }) },
  { written: 'Ctrl+Q', pressed: press('й', 'KeyQ', { ctrlKey: true }) },
  { written: 'Command+W', pressed: press('w', 'KeyW', { metaKey: true }) },
  { written: 'Ctrl++', pressed: press('+', 'NumpadAdd', { ctrlKey: true }) },
  { written: 'Alt+Up', pressed: press('ArrowUp', 'ArrowUp', { altKey: true }) },
  { written: 'F5', pressed: press('F5', 'F5') },
  { written: 'Esc', pressed: press('Escape', 'Escape') },
])('recognises the key combination $written', ({ written, pressed }) => {
  expect(pressedAccelerator(pressed)).toBe(normalAccelerator(written))
})

it('turns CmdOrCtrl into the command key on a Mac', () => {
  expect(normalAccelerator('CmdOrCtrl+Q', true)).toBe('Meta+Q')
})
