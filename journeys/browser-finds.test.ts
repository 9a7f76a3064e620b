import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type SignedInClient, startSignedIn } from './support/main-window.ts'
import { openSearch } from './support/search.ts'
import { inSite, type Sites, startSites, tabsAre } from './support/sites.ts'
import { until } from './support/until.ts'

const UID = '1001'
const PDF = Buffer.alloc(100_000, '%PDF')

let running: SignedInClient
let browser: Page
let sites: Sites
let home: string

beforeAll(async () => {
  running = await startSignedIn({ uid: UID })
  const { body: links } = await running.cloud.steer.get('/links')
  const magnet = links.find(({ title }: { title: string }) => title === '湖的声音').link
  sites = await startSites(path => {
    if (path.endsWith('.pdf')) return { body: PDF, type: 'application/pdf' }
    if (path === '/quiet') return '<title>quiet</title>'
    if (path === '/one') return `<title>one</title><a href="${home}/files/%E6%A0%91.pdf">pdf</a>`
    if (path !== '/finds') return undefined
    return `<title>湖边的资源</title><script>document.cookie = 'member=7'; var next = "${home}/next%E2%80%AE.mp4?a=1"</script>
      <a href="/files/%E6%B9%96.pdf">pdf</a><a href="/about">about</a><a href="${magnet.replaceAll('&', '&amp;')}">m</a>
      <video width="300" height="200"></video>`
  })
  home = sites.at('a').replace('a.localhost', '127.0.0.1')
  await running.main.waitForSelector('.list-row')
  const search = await openSearch(running.main)
  await search.locator('.asso-tabs-tab::-p-text(搜索全网)').click()
  await search.locator('#search-input').fill(`${home}/finds`)
  await running.main.keyboard.press('Enter')
  browser = await running.client.page('window-explorer.html')
})
afterAll(async () => {
  await running?.[Symbol.asyncDispose]()
  sites.close()
})

it('shows how many files a page offers, and saves all of them in the drive', async () => {
  await browser.waitForSelector('[aria-label="网页资源 3"]')
  await browser.waitForSelector('.finds-tips.shown ::-p-text(检测到网页存在资源)')
  await browser.locator('.finds-ball').click()
  await browser.waitForSelector('.finds-list')
  const names = await browser.$$eval('.finds-name', all => all.map(name => name.textContent))
  // The web page offers a video whose file name contains an invisible character. This character would make the end of
  // the name appear backwards, so the list must show the name without it.
  expect(names).toEqual(['湖.pdf', '湖的声音', 'next.mp4'])
  await browser.locator('.finds-all').click()
  await until('the saves', async () => (await browser.$$('.finds-list em')).length === 3)
  const results = await browser.$$eval('.finds-list em', all => all.map(result => result.textContent))
  expect(results.slice(0, 2)).toEqual(['保存成功', '保存成功'])
  // The service has requested the file with the user's cookie for this site.
  const fetched = () => sites.asked.filter(line => line.includes('.pdf') && line.includes('member=7'))
  await until('the visit', () => fetched().length > 0)
})

it('a click on "查看" beside a saved file opens the list of saved links', async () => {
  const { main, cloud } = running
  // The second entry was saved as a folder, which the client can open but not play.
  const actions = await browser.$$eval('.finds-list .finds-action', all => all.map(one => one.textContent))
  expect(actions.slice(0, 2)).toEqual(['查看', '查看'])
  await until('the file', () => cloud.files.tree.byPath(UID, '/来自：云收藏/湖.pdf'))
  await browser.locator('.finds-list li:first-child .finds-action').click()
  await main.waitForSelector('.cloud-panel [aria-selected=true]::-p-text(已完成)')
  await main.waitForSelector('.cloud-panel ::-p-text(湖.pdf)')
})

it('shows a document, with its file name as the title', async () => {
  await browser.locator('.finds-close').click()
  await inSite(browser, 'document.links[0].click()')
  await tabsAre(browser, ['湖.pdf'], 0)
  await browser.locator('[aria-label="后退"]:enabled').click()
  await browser.waitForSelector('[aria-label="网页资源 3"]')
})

it('offers once to save a film that the page cannot play', async () => {
  const fail = `{ const video = document.querySelector('video'); video.src = '/gone.mp4'; video.load() }`
  await inSite(browser, fail)
  await browser.waitForSelector('.finds-dialog ::-p-text(检测到网页视频播放失败)')
  await browser.locator('.finds-close').click()
  await inSite(browser, fail)
  await inSite(browser, 'location.href = "/quiet"')
  await until('the end of the offers', async () => !(await browser.$('.finds-layer')))
})

it("a double click on the browser's floating button saves the file only once, even if the service answers quickly", async () => {
  const path = '/1/clouddrive/offline/save_to/parse'
  const saves = async () => (await running.cloud.steer.get('/requests', { path })).body.length
  const before = await saves()
  await inSite(browser, 'location.href = "/one"')
  const ball = await browser.waitForSelector('[aria-label="网页资源 1"]')
  // The page itself makes both clicks. If the test made them, the dialog could cover the button before the second
  // click.
  await ball!.evaluate(ball => {
    const click = () => (ball as HTMLElement).click()
    click()
    setTimeout(click, 200)
  })
  await browser.waitForSelector('.finds-dialog ::-p-text(提交成功)')
  // The second click must not save the files again. If it did, the second save would begin within this time.
  await new Promise(done => setTimeout(done, 500))
  expect(await saves()).toBe(before + 1)
})
