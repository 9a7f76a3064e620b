import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { atRest } from './at-rest.ts'

/** Returns a function that saves a picture of `page`, or of another page, once nothing in it moves any more. */
export function picturesOf(page: Page, folder: string) {
  return async (name: string, from = page): Promise<void> => {
    await atRest(from)
    await from.screenshot({ path: join(folder, `${name}.png`) })
  }
}
