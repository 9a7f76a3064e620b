import { join } from 'node:path'
import type {} from '#journeys/pages/animation/animation.ts'
import { startShellForTest } from '#journeys/support/shell.ts'
import { until } from '#journeys/support/until.ts'

/** Every scene of the animation player beside what the browser makes of it. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using test = await startShellForTest({ answer: () => null })
  const { page } = await test.open({ url: 'journeys/pages/animation/index.html', width: 900, height: 620 })
  await until('all scenes', () =>
    page.evaluate(
      () => scenes.shown.length + scenes.failed.length === document.querySelectorAll('figure').length,
    ),
  )
  await page.screenshot({ path: join(folder, 'scenes.png') })
}
