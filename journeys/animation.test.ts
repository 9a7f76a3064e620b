import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { decodePicture } from '../cloud/files/pictures-codec.ts'
import type {} from './pages/animation/animation.ts'
import { SCENES, SPACE_SCENES } from './pages/animation/scenes.ts'
import { startShellForTest, type TestShell } from './support/shell.ts'
import { until } from './support/until.ts'

const ALL = [...SCENES, ...SPACE_SCENES].map(({ name }) => name)

let test: TestShell
let page: Page

beforeAll(async () => {
  test = await startShellForTest({ answer: () => null, softwareWebGL: true })
  ;({ page } = await test.open({ url: 'journeys/pages/animation/index.html', width: 1300, height: 1100 }))
  await until('all scenes', () =>
    page.evaluate(count => scenes.shown.length + scenes.failed.length === count, ALL.length),
  )
})
afterAll(() => test?.close())

async function pixelsOf(what: string | ElementHandle) {
  const element = typeof what === 'string' ? await page.$(what) : what
  return (await decodePicture(Buffer.from(await element!.screenshot())))!
}

it.each(ALL)('the animation player draws the scene "%s" like the browser', async name => {
  const scene = `[data-scene="${name}"]`
  const browser = await pixelsOf(`${scene} .expected`)
  const drawn = browser.data.filter((value, index) => index % 4 !== 3 && value < 200)
  expect(drawn.length).toBeGreaterThan(300)
  const players = await page.$$(`${scene} > canvas`)
  for (const player of players) {
    const { data } = await pixelsOf(player)
    const differing = (by: number) =>
      data.filter((value, index) => Math.abs(value - browser.data[index]!) > by).length
    // The values of a pixel go up to 255. In a wrong pixel, they would differ by more than 100.
    expect(differing(100)).toBeLessThan(20)
    // At the edges of shapes, some pixels may differ a little. If there are more of them, a whole area has the wrong
    // shade.
    expect(differing(40)).toBeLessThan(500)
  }
  expect(players.length).toBe(SCENES.some(scene => scene.name === name && !scene.isFlat) ? 2 : 1)
})
