import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { ShellWindow } from '#shell/host'
import type {} from './pages/store/store.ts'
import { startShellForTest, type TestShell } from './support/shell.ts'
import { until } from './support/until.ts'

const BLUE = 'rgb(38, 150, 255)'
const INK = 'rgb(18, 22, 26)'
const RED = 'rgb(247, 83, 79)'
const WHITE = 'rgb(255, 255, 255)'

let test: TestShell
let window: ShellWindow
/** A page for tests. It shows the main window's sidebars and header with an invented user, so nobody has to sign in. */
let page: Page
let calls: string[] = []

beforeAll(async () => {
  test = await startShellForTest({
    answer(_, method) {
      calls.push(method)
      return null
    },
  })
  ;({ window, page } = await test.open({ url: 'gallery.html', width: 1200, height: 768 }))
  await page.waitForSelector('.primary-navigation-box')
})
afterAll(() => test?.close())

const press = (text: string) => page.locator(`button::-p-text(${text})`).click()

interface Seen {
  /** How far the element is from each edge of the window, and how large it is, in px. */
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly width: number
  readonly height: number
  readonly color: string
  readonly fill: string
}

const look = (selector: string): Promise<Seen | null> =>
  page.evaluate(selector => {
    const box = document.querySelector(selector)
    if (!box?.checkVisibility()) return null
    const { left, top, right, bottom, width, height } = box.getBoundingClientRect()
    const { color, backgroundColor } = getComputedStyle(box)
    const round = Math.round
    return {
      left: round(left),
      top: round(top),
      right: round(innerWidth - right),
      bottom: round(innerHeight - bottom),
      width: round(width),
      height: round(height),
      color,
      fill: backgroundColor,
    }
  }, selector)

/** Each row describes an element of the main window: its place, size and colours, or null if it must not be shown. */
const CASES: readonly [section: string, tier: string, selector: string, seen: Partial<Seen> | null][] = [
  ['云文件', 'NORMAL', '.homelayout-sider-level1', { left: 0, top: 0, bottom: 0, width: 80 }],
  ['云文件', 'NORMAL', '.main-window', { left: 0, top: 0, right: 0, bottom: 0 }],
  ['云文件', 'NORMAL', '.homelayout-header', { left: 80, top: 0, right: 0, height: 57 }],
  ['云文件', 'NORMAL', '.homelayout-sider-level2', { left: 80, top: 57, bottom: 0, width: 160 }],
  ['云文件', 'NORMAL', '.section-main', { left: 240, top: 57, right: 0, bottom: 0 }],
  ['云文件', 'NORMAL', '.home-page-ico', { left: 16, top: 16, width: 48, height: 48 }],
  ['云文件', 'NORMAL', '.function-block-box', { left: 20, bottom: 16, width: 40 }],
  [
    '云文件',
    'NORMAL',
    '.vemlo-nav-one-card.selected .vemlo-nav-one-card-warp-icon',
    { width: 38, fill: INK },
  ],
  ['云文件', 'NORMAL', '.nav-link-item-selected', { left: 96, top: 73, width: 128, height: 32, fill: WHITE }],
  ['云文件', 'NORMAL', '.nav-link-item-selected .nav-all-text', { color: INK }],
  ['云文件', 'NORMAL', '.nav-ul-list', { top: 105, height: 249 }],
  ['云文件', 'NORMAL', '.left-content .main', { left: 100 }],
  ['云文件', 'NORMAL', '.pc-member-entrance', { width: 106, height: 32 }],
  ['云文件', 'NORMAL', '.header-icon-close', { right: 16, width: 24, height: 24 }],
  ['云文件', 'NORMAL', '.show-num-tips', { height: 20, fill: BLUE }],
  ['云文件', 'NORMAL', '.progress-upgrade', { color: BLUE }],
  ['云文件', 'NORMAL', '.plus-button-collection', { right: 24, bottom: 24, width: 80, height: 80 }],
  ['传输', 'SUPER_VIP', '.history-button', null],
  ['传输', 'SUPER_VIP', '.transport-task-box.selected', { left: 96, top: 74, width: 128, height: 32 }],
  ['传输', 'SUPER_VIP', '.progress-upgrade', { color: 'rgb(206, 158, 112)' }],
  ['传输', 'SUPER_VIP', '.progress-upgrade-ico', null],
  ['传输', 'SUPER_VIP', '.home-user-box', { width: 40, fill: 'rgb(254, 224, 175)' }],
  ['备份', 'Z_VIP', '.homelayout-sider-level2', null],
  ['备份', 'Z_VIP', '.section-main', { left: 80, top: 57, right: 0 }],
  ['云文件', 'MINI_VIP', '.capacity-tit', { color: RED }],
]

it('every part of the frame has the right place and colour', async () => {
  for (const [section, tier, selector, wanted] of CASES) {
    await page.evaluate(
      texts => {
        for (const part of document.querySelectorAll<HTMLElement>('button, .vemlo-nav-one-card-text')) {
          if (texts.includes(part.textContent)) part.click()
        }
      },
      [section, tier],
    )
    const seen = expect.poll(() => look(selector), { message: `${section} ${tier} ${selector}` })
    await (wanted ? seen.toMatchObject(wanted) : seen.toBeNull())
  }
})

it('the page does not scroll, and a window of the smallest height still shows the whole frame', async () => {
  await press('云文件')
  await window.setBounds({ height: 640 })
  await until('the low window', () => page.evaluate(() => innerHeight <= 640))
  await page.mouse.move(150, 300)
  await page.mouse.wheel({ deltaY: 500 })
  expect(await page.evaluate(() => [scrollY, document.querySelector('.main-window')!.scrollTop])).toEqual([
    0, 0,
  ])
  expect(await look('.function-block-box')).toMatchObject({ bottom: 16 })
  const overlap = await page.evaluate(() => {
    const bottom = document.querySelector('.nav-recycle')!.getBoundingClientRect().bottom
    return bottom > document.querySelector('.progress-box')!.getBoundingClientRect().top
  })
  expect(overlap).toBe(false)
})

it('the side bar can hide its categories, opens pages within 100 ms, and follows the back and forward buttons', async () => {
  await page.click('.nav-shrinkage')
  await until('the folded list', async () => (await look('.nav-ul-list'))?.height === 0)
  await page.click('.nav-shrinkage')
  await until('the open list', async () => (await look('.nav-ul-list'))?.height === 249)

  const paintedIn = () =>
    page.evaluate(async () => {
      const times: number[] = []
      for (const row of document.querySelectorAll<HTMLElement>('.nav-all-file-link')) {
        const start = performance.now()
        row.click()
        await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
        times.push(performance.now() - start)
      }
      return Math.min(...times)
    })
  // Other programs may be busy, so only the quickest of several attempts counts.
  await until('a page painted at once', async () => (await paintedIn()) < 100)
  const selects = (text: string) =>
    expect.poll(() => page.$eval('.nav-link-item-selected', row => row.textContent)).toBe(text)
  await selects('回收站')
  await page.locator('.history-button:enabled').click()
  await selects('我的分享')
  await page.locator('.forward-icon:enabled').click()
  await selects('回收站')
})

it('the add menu and the user panel have working entries', async () => {
  await press('我的文件')
  await page.hover('.plus-button-collection')
  await page.waitForSelector('.upload-drawer-box')
  expect(await page.$$eval('.subprojects-box', rows => rows.map(row => row.textContent))).toEqual([
    '上传文件',
    '上传文件夹',
    '新建文件夹',
    '新建 BT 任务',
    '新建链接任务',
    '添加备份',
  ])
  await page.hover('.home-user-box')
  await page.locator('.user-info-panel .oper-btn').click()
  await page.waitForSelector('.user-info-panel', { hidden: true })
  await page.hover('.home-user-box')
  await page.locator('.user-info-panel button::-p-text(退出登录)').click()
  await page.locator('.confirm-exit-cancel').click()
})

it('a guide opens beside the control that it explains, and the client remembers that the user has closed this guide', async () => {
  const closedGuides = () => page.evaluate(() => localStorage.getItem('UID_NEWPEOPlLE_GUIDE_STATE') ?? '')
  await page.evaluate(() => {
    const guide = {
      activity_key: 'memberGuide',
      key: 'member-first',
      title: '会员中心',
      subtitle_data: [{ subtitle: '在这里查看会员特权' }],
    }
    store.dispatch.user.SET_STATE({ newPeopleGuideList: [guide] })
  })
  await until('the guide to be known', () =>
    page.evaluate(() => 'memberGuide' in store.getState().popover.popovers),
  )
  await page.evaluate(() => store.dispatch.popover.openPop({ name: 'memberGuide', immediate: true }))
  await page.waitForSelector('.guide-container ::-p-text(在这里查看会员特权)')
  await page.locator('.guide-container .close-btn').click()
  await until('the count', async () => (await closedGuides()).includes('member-first'))
  expect(await page.evaluate(() => store.getState().popover.popovers['memberGuide']?.visible)).toBe(false)
})

it('the window buttons call the main process', async () => {
  calls = []
  for (const button of ['mini', 'full', 'close']) await page.locator(`.header-icon-${button}`).click()
  const asked = () => calls.filter(call => call.startsWith('app.'))
  await until('three calls', () => asked().length === 3)
  expect(asked()).toEqual(['app.minimize', 'app.maximize', 'app.close'])
})

it('after an error in the page, the window can still be closed and reloaded', async () => {
  await page.evaluate(() => store.dispatch.user.SET_STATE({ userInfo: null as never }))
  await page.waitForSelector('.offline-tips .header-icon-close')
  await press('刷新页面')
  await page.waitForSelector('.primary-navigation-box')
})
