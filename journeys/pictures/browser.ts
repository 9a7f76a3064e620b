import type { Page } from 'puppeteer-core'
import { startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'
import { openSearch, typeAddress } from '../support/search.ts'
import { inSite, startSites } from '../support/sites.ts'
import { until } from '../support/until.ts'

/** A CSS selector for the content of the visible tab. The hidden tabs contain the same buttons. */
const SHOWN = '.site-view:not([inert])'

/**
 * Takes pictures of the in-app browser: with search results, bookmarks, the history, many tabs, and a site that can't
 * be loaded.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn()
  const { main, client, cloud } = running
  const save = picturesOf(main, folder)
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

  const links: { title: string; link: string }[] = (await cloud.steer.get('/links')).body
  const magnet = links.find(({ title }) => title === '湖的声音')!.link
  const sites = await startSites(path =>
    path === '/finds'
      ? `<title>湖边的资源</title><h1>湖边的资源</h1><a href="/湖的纪录片，一个很长很长的名字，讲的是四季和鸟，还有水下的一切.mp4">film</a>
        <a href="/说明.pdf">pdf</a><a href="${magnet.replaceAll('&', '&amp;')}">m</a><video></video>`
      : path === '/one'
        ? '<title>一个文件</title><a href="/说明.pdf">pdf</a>'
        : path === '/closed'
          ? { body: '', type: 'text/html', login: 'lake' }
          : '<title>湖</title><h1>湖</h1>',
  )
  await browse(`${sites.at('a')}/finds`)
  await page.waitForSelector(`${SHOWN} .finds-tips.shown`)
  await save('finds', page)
  await page.locator(`${SHOWN} .finds-ball`).click()
  await page.waitForSelector(`${SHOWN} .finds-list`)
  await save('finds-list', page)
  await page.locator(`${SHOWN} .finds-list .finds-action`).click()
  await page.waitForSelector(`${SHOWN} .finds-list em`)
  await save('finds-list-saved', page)
  await page.locator(`${SHOWN} .finds-close`).click()
  await inSite(
    page,
    `{ const video = document.querySelector('video'); video.src = '/gone.mp4'; video.load() }`,
  )
  await page.waitForSelector(`${SHOWN} .finds-dialog`)
  await save('finds-play-fail', page)
  await page.locator(`${SHOWN} .finds-dialog .finds-action`).click()
  await page.waitForSelector(`${SHOWN} .finds-one`)
  await page.waitForSelector(`${SHOWN} .finds-dialog .finds-action:not([aria-busy=true])`)
  await save('finds-saved', page)
  await page.locator(`${SHOWN} .finds-close`).click()
  const openPanel = async (button: string) => {
    await page.locator(`.tool-panel::-p-text(${button})`).click()
    return until('the panel', async () => {
      const frame = page.frames().find(frame => frame.url().includes('modal-search.html'))
      return (await frame?.$('.tips-desc')) && frame
    })
  }
  const bookmarks = await openPanel('书签')
  await bookmarks.locator('.site-folder::-p-text(旅行)').click()
  await save('bookmarks', page)
  await bookmarks.locator('.tips-desc button').click()
  const guide = await client.page('modal-bookmark-guide.html')
  await save('bookmark-guide', guide)
  await guide.locator('button').click()
  const visits = await openPanel('历史记录')
  await save('history', page)
  await visits.locator('.tips-desc button').click()
  await save('history-delete', page)
  await visits.locator('.clear-popconfirm__ok').click()
  await visits.waitForSelector('::-p-text(暂无任何记录)')
  await save('history-empty', page)
  await page.locator('.browser-tab.selected').click()

  await typeAddress(page, `${sites.at('a')}/closed`)
  await page.waitForSelector('.site-question')
  await save('login', page)
  await page.locator('.site-question button::-p-text(取消)').click()

  const search = await openSearch(main)
  await search.locator('.asso-tabs-tab::-p-text(搜索全网)').click()
  await search.waitForSelector('.quick-section')
  await save('quick-sections')
  await main.keyboard.press('Escape')

  await cloud.steer.post('/faults', { path: '/1/clouddrive/offline/*', times: 0, fault: { held: true } })
  await browse(`${sites.at('b')}/one`)
  await loaded(page, 4)
  await page.locator(`${SHOWN} .finds-ball`).click()
  await page.waitForSelector(`${SHOWN} .finds-one`)
  await save('finds-saving', page)
  await cloud.steer.send('DELETE', '/faults')
  await page.waitForSelector(`${SHOWN} .finds-action:not([aria-busy=true])`)
  await page.locator(`${SHOWN} .finds-close`).click()
  for (let tabs = 5; tabs <= 20; tabs++) {
    await browse(`${sites.at(`s${tabs}`)}/`)
    await loaded(page, tabs)
  }
  await save('many-tabs', page)

  await cloud.steer.post('/accounts/1001', { quotas: { left: { save_link: 0 } } })
  await browse(`${sites.at('c')}/finds`)
  await loaded(page, 20)
  await page.locator(`${SHOWN} .finds-ball`).click()
  await page.locator(`${SHOWN} .finds-all`).click()
  await until('the refusals', async () => (await page.$$(`${SHOWN} .finds-list .failed`)).length >= 2)
  await save('finds-failed', page)

  sites.close()
}
