import { join } from 'node:path'
import type {} from '../pages/animation/animation.ts'
import { SCENES, SPACE_SCENES } from '../pages/animation/scenes.ts'
import { startShellForTest } from '../support/shell.ts'
import { until } from '../support/until.ts'

/**
 * Takes one picture of all test scenes. Beside each scene from our animation player stands the expected picture, which
 * the browser has drawn itself.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using test = await startShellForTest({ answer: () => null, softwareWebGL: true })
  const { page } = await test.open({ url: 'journeys/pages/animation/index.html', width: 1300, height: 1100 })
  page.on('console', message => console.log(message.text()))
  await until('all scenes', () =>
    page.evaluate(
      count => scenes.shown.length + scenes.failed.length === count,
      SCENES.length + SPACE_SCENES.length,
    ),
  )
  await page.screenshot({ path: join(folder, 'scenes.png') })
}
