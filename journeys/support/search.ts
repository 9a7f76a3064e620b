import type { Frame, Page } from 'puppeteer-core'
import { until } from './until.ts'

/** Opens the search over the header's field and answers its page, with the keyboard in its field. */
export async function openSearch(main: Page): Promise<Frame> {
  await main.locator('.notice-open').click()
  return until('the search', async () => {
    const frame = main.frames().find(frame => frame.url().includes('modal-search.html'))
    const isReady = await frame?.$('#search-input:focus')
    return isReady && frame
  })
}

/** Over the address of the browser's page that is shown. */
export async function typeAddress(browser: Page, url: string): Promise<void> {
  await browser.locator('.address-bar').click()
  const search = await until('the search', async () => {
    const frame = browser.frames().find(frame => frame.url().includes('modal-search.html'))
    return (await frame?.$('#search-input:focus')) && frame
  })
  await search.locator('#search-input').fill(url)
  await browser.keyboard.press('Enter')
}
