import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { startSignedIn } from '#journeys/support/main-window.ts'
import { openSearch } from '#journeys/support/search.ts'
import { until } from '#journeys/support/until.ts'
import { atRest } from '../lib/at-rest.ts'

/** The in-app browser: one tab and many, errors, questions. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn()
  const { main, client } = running
  const save = async (name: string, page: Page) => {
    await atRest(page)
    await page.screenshot({ path: join(folder, `${name}.png`) })
  }
  const browse = async (text: string) => {
    const search = await openSearch(main)
    await search.locator('.asso-tabs-tab::-p-text(搜索全网)').click()
    await search.locator('#search-input').fill(text)
    await main.keyboard.press('Enter')
  }
  const loaded = (page: Page, tabs: number) =>
    until('the tabs', () =>
      page.evaluate(
        tabs =>
          document.querySelectorAll('.browser-tab').length === tabs &&
          !document.querySelector('.tab-spinner'),
        tabs,
      ),
    )

  await browse('四季湖光')
  const page = await client.page('window-explorer.html')
  await loaded(page, 1)
  await save('search-results', page)
  await browse('127.0.0.1:9999/nothing')
  await loaded(page, 2)
  await save('failed', page)
}
