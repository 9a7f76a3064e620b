import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { decodePicture } from '../cloud/files/pictures-codec.ts'
import type {} from './pages/animation/animation.ts'
import { SCENES } from './pages/animation/scenes.ts'
import { startShellForTest, type TestShell } from './support/shell.ts'
import { until } from './support/until.ts'

let test: TestShell
let page: Page

beforeAll(async () => {
  test = await startShellForTest({ answer: () => null })
  ;({ page } = await test.open({ url: 'journeys/pages/animation/index.html', width: 900, height: 700 }))
  await until('all scenes', () =>
    page.evaluate(count => scenes.shown.length + scenes.failed.length === count, SCENES.length),
  )
})
afterAll(() => test?.close())

async function pixelsOf(selector: string) {
  const element = await page.$(selector)
  return (await decodePicture(Buffer.from(await element!.screenshot())))!
}

/** Edges differ in their softness; a pixel that is another one would differ by more than half. */
it.each(SCENES.map(({ name }) => name))('the scene "%s" looks as the browser draws it', async name => {
  const scene = `[data-scene="${name}"]`
  const [player, browser] = [await pixelsOf(`${scene} canvas`), await pixelsOf(`${scene} img`)]
  const differing = player.data.filter((value, index) => Math.abs(value - browser.data[index]!) > 100)
  const drawn = browser.data.filter((value, index) => index % 4 !== 3 && value < 200)
  expect(drawn.length).toBeGreaterThan(300)
  expect(differing.length).toBeLessThan(20)
})
