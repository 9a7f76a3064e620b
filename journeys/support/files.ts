import type { Page } from 'puppeteer-core'
import { entryNamed, openedOver } from './dialogs.ts'

/** Drags files and folders of this computer over an element, without dropping them yet. */
export async function holdOver(page: Page, selector: string, paths: readonly string[]) {
  const session = await page.createCDPSession()
  const place = await page.locator(selector).waitHandle()
  const { x, y } = await place.evaluate(element => {
    const box = (element as Element).getBoundingClientRect()
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
  })
  const data = { items: [], files: [...paths], dragOperationsMask: 1 }
  const send = (type: 'dragEnter' | 'dragOver' | 'drop' | 'dragCancel') =>
    session.send('Input.dispatchDragEvent', { type, x, y, data })
  await send('dragEnter')
  await send('dragOver')
  return {
    async drop(): Promise<void> {
      await send('drop')
      await session.detach()
    },
    async leave(): Promise<void> {
      await send('dragCancel')
      await session.detach()
    },
  }
}

export async function dropOn(page: Page, selector: string, paths: readonly string[]): Promise<void> {
  await (await holdOver(page, selector, paths)).drop()
}

/** Opens a folder in the file dialog, and chooses these entries of it. Without names, chooses the folder itself. */
export async function pickIn(page: Page, folder: string, names: readonly string[] = []): Promise<void> {
  const dialog = await openedOver(page, 'files')
  await page.keyboard.type('/')
  const field = await dialog.waitForSelector('[aria-label="路径"]')
  await field!.type(folder.slice(1))
  await page.keyboard.press('Enter')
  await dialog.waitForSelector('[aria-label="路径"]', { hidden: true })
  for (const [index, name] of names.entries()) {
    const entry = await entryNamed(dialog, name)
    if (index > 0) await page.keyboard.down('Control')
    await entry!.click()
    if (index > 0) await page.keyboard.up('Control')
  }
  await dialog.locator('.finish .main').click()
}
