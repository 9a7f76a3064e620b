import type { Frame, Page } from 'puppeteer-core'
import { until } from './until.ts'

/** Opens the search panel, and returns its page as soon as its text field has the focus. */
export async function openSearch(main: Page): Promise<Frame> {
  await main.locator('.notice-open').click()
  return until('the search', async () => {
    const frame = main.frames().find(frame => frame.url().includes('modal-search.html'))
    const isReady = await frame?.$('#search-input:focus')
    return isReady && frame
  })
}

/** Clicks on the browser's address bar. Returns the panel that opens there, in which the user can edit the address. */
export async function openAddress(browser: Page): Promise<Frame> {
  await browser.locator('.address-bar').click()
  return until('the search', async () => {
    const frame = browser.frames().find(frame => frame.url().includes('modal-search.html'))
    return (await frame?.$('#search-input:focus')) && frame
  })
}

export async function typeAddress(browser: Page, url: string): Promise<void> {
  const search = await openAddress(browser)
  await search.locator('#search-input').fill(url)
  await browser.keyboard.press('Enter')
}
