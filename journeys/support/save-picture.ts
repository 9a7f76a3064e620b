import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { atRest } from './at-rest.ts'

/**
 * Returns a function that waits until nothing on `page` moves any more, and then saves a screenshot in `folder`. To
 * save a screenshot of another page, pass that page to the function as its second argument.
 */
export function picturesOf(page: Page, folder: string) {
  return async (name: string, from = page): Promise<void> => {
    await atRest(from)
    await from.screenshot({ path: join(folder, `${name}.png`) })
  }
}
