import jsqr from 'jsqr'
import type { Page } from 'puppeteer-core'
import { decodePicture } from '../../cloud/files/pictures-codec.ts'

// The package's types leave out how Node.js imports it.
const { default: readCode } = jsqr as unknown as { default: typeof jsqr }

/** What a phone reads that is held before this part of the screen. Undefined while it sees no code. */
export async function scan(page: Page, selector: string): Promise<string | undefined> {
  const part = await page.$(selector)
  if (!part) return undefined
  const { data, width, height } = (await decodePicture(Buffer.from(await part.screenshot())))!
  return readCode(data, width, height)?.data || undefined
}
