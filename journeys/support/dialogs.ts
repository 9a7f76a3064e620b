import type { Frame, Page } from 'puppeteer-core'
import { until } from './until.ts'

/** A dialog, menu or message of the shell that lies over a page, once it takes keys. */
export function openedOver(page: Page, kind: 'files' | 'message' | 'menu'): Promise<Frame> {
  return until(`the ${kind} dialog`, async () => {
    // The one before may still be on its way out.
    const frame = page.frames().findLast(one => one.url().includes(`/shell/dialogs/${kind}.html`))
    return (await frame?.$(':is([role="dialog"], [role="alertdialog"], [role="menu"]):focus-within')) && frame
  })
}

/** Waits until the folder browser lists an entry, and gives its row. */
export function entryNamed(dialog: Frame | Page, name: string) {
  return dialog.waitForSelector(`[role="option"][aria-label="${name}"]`)
}
