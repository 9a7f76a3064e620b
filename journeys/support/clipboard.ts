import type { Page } from 'puppeteer-core'

const COMMANDS = { a: 'SelectAll', c: 'Copy', v: 'Paste' } as const

/**
 * Adds a text field to the page for a moment. Holds Ctrl and presses `keys` while this field has the keyboard focus.
 * Returns the text that the field then contains.
 */
async function withNote(page: Page, text: string, keys: readonly (keyof typeof COMMANDS)[]): Promise<string> {
  const note = await page.evaluateHandle(text => {
    const area = Object.assign(document.createElement('textarea'), { value: text })
    area.style.cssText = 'position: fixed; inset: 0 auto auto 0; z-index: 9999'
    // Keys and pasted text must not trigger the window's own shortcuts.
    for (const type of ['keydown', 'paste']) area.addEventListener(type, event => event.stopPropagation())
    // An open dialog keeps the focus inside, so the new text field is put into the dialog.
    const dialogs = [...document.querySelectorAll('[role=dialog]')].filter(box => box.checkVisibility())
    ;(dialogs.at(-1) ?? document.body).append(area)
    area.focus()
    return area
  }, text)
  await page.keyboard.down('Control')
  for (const key of keys) await page.keyboard.press(key, { commands: [COMMANDS[key]] })
  await page.keyboard.up('Control')
  return note.evaluate(area => {
    area.remove()
    return area.value
  })
}

export const copyText = async (page: Page, text: string): Promise<void> =>
  void (await withNote(page, text, ['a', 'c']))

export const pastedText = (page: Page): Promise<string> => withNote(page, '', ['v'])
