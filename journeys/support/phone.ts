import jsqr from 'jsqr'
import type { Page } from 'puppeteer-core'
import { decodePicture } from '../../cloud/files/pictures-codec.ts'

// Node.js puts the function of this package into `default`, but the types don't say so.
const { default: readCode } = jsqr as unknown as { default: typeof jsqr }

/** Returns what a phone would read from the code in this part of the screen. Undefined if there is no code. */
export async function scan(page: Page, selector: string): Promise<string | undefined> {
  const part = await page.$(selector)
  if (!part) return undefined
  const { data, width, height } = (await decodePicture(Buffer.from(await part.screenshot())))!
  return readCode(data, width, height)?.data || undefined
}
