import type { Page } from 'puppeteer-core'
import { it } from 'vitest'
import { isSeen, startDisplay } from './support/display.ts'
import { startShellForTest } from './support/shell.ts'

it('with a tiling window manager, small windows lie above the others, and a hidden window leaves no gap', async context => {
  await using _display = await startDisplay(700, 500, context, 'i3')
  await using test = await startShellForTest({ headless: false })
  const paint = (page: Page, color: string) =>
    page.evaluate(background => {
      document.documentElement.style.background = background
    }, color)
  const large = await test.open({ width: 300, height: 200 })
  await paint(large.page, '#00ff00')
  const place = { x: 500, y: 300, width: 138, height: 50 }
  const small = await test.open({ ...place, maximizable: false, shaped: true, show: false })
  await paint(small.page, '#0000ff')
  await small.page.evaluate(() => ground.shell.setOutline([{ x: 0, y: 0, width: 138, height: 50 }]))
  await isSeen('00ff00', 650, 30)
  await isSeen('00ff00', 510, 310)

  await small.window.showInactive()
  await isSeen('0000ff', 510, 310)
  await isSeen('00ff00', 650, 30)
  await large.window.hide()
  await isSeen('000000', 650, 30)
  await large.window.show()
  await isSeen('00ff00', 650, 30)
  await small.window.hide()
  await isSeen('00ff00', 510, 310)
})
