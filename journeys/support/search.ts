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
