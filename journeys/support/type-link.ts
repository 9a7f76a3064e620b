import type { Page } from 'puppeteer-core'
import { goTo } from './main-window.ts'

/**
 * Types a web link or magnet link into the client, like a user who wants to save the files behind it. The client then
 * opens a window for this link.
 */
export async function typeLink(main: Page, text: string, clicks = 1): Promise<void> {
  // The last save may have opened the list of cloud tasks, where this button is missing. So this first opens the list
  // of all files.
  await goTo(main, '/list/all')
  await main.locator('.new-folder-btn::-p-text(BT/磁力链下载)').hover()
  await main.locator('.main-operation-popover-item::-p-text(新建链接任务)').click()
  await main.locator('.magnet-textarea textarea').click()
  await main.keyboard.sendCharacter(text)
  await main.locator('.offline-magnet-modal .ant-btn-primary').click({ count: clicks })
}
