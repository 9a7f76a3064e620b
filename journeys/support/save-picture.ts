import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { atRest } from './at-rest.ts'

/** Returns a function that saves screenshots in `folder`. Each time, it first waits until nothing on the page moves. */
export function picturesOf(page: Page, folder: string) {
  return async (name: string, from = page): Promise<void> => {
    await atRest(from)
    await from.screenshot({ path: join(folder, `${name}.png`) })
  }
}
