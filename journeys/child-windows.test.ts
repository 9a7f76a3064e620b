import { afterAll, beforeAll, expect, it } from 'vitest'
import { PageMessageHub } from '../client/main/bridge/page-messages.ts'
import { MainWindowsStoreHelper } from '../client/main/windows/main-windows-store.ts'
import { WindowManager } from '../client/main/windows/window-manager.ts'
import { GROUND, startShellForTest, type TestShell } from './support/shell.ts'
import { until } from './support/until.ts'

const pageMessages = new PageMessageHub()
let test: TestShell
let windowManager: WindowManager

beforeAll(async () => {
  test = await startShellForTest({
    message: (caller, channel, args) => pageMessages.receive(caller, channel, args),
  })
  const mainWindows = new MainWindowsStoreHelper()
  windowManager = new WindowManager({ shell: test.shell, log: console, mainWindows, pageMessages })
})
afterAll(() => test?.close())

it('a page has only one child window, which shows what was requested last', async () => {
  const open = (tab: string) => windowManager.createSubWindow(GROUND, { tab })
  await Promise.all([open('a'), open('b')]) // a double click
  expect(windowManager.getAllChildWin()).toHaveLength(1)
  const win = windowManager.getChildBrowserWindow(GROUND)!
  await until('the window', () => win.isVisible())
  for (const tab of ['b', 'a', 'b']) {
    await open(tab)
    const page = await test.page(win)
    expect(await page.evaluate(() => location.search)).toBe(`?tab=${tab}`)
  }
  await windowManager.closeAllChildWin()
  expect(windowManager.getAllChildWin()).toEqual([])
})

it("a page that lies over another page can change its own size, but the lower page can't change the size of the upper page", async () => {
  const { window, page } = await test.open()
  const bounds = { x: 0, y: 40, width: 300, height: 200 }
  const view = (await windowManager.createBrowserView({ url: GROUND, windowId: window.id, bounds }))!
  const move = (height: number) => [`set-bounds-${view.id}`, { height }] as const
  await page.evaluate(([channel, change]) => ground.shell.post(channel, change), move(1))
  const frame = await until('the view', () =>
    page.frames().find(frame => frame.url().includes('__window_id')),
  )
  await frame.waitForFunction(() => globalThis.ground)
  await frame.evaluate(([channel, change]) => ground.shell.post(channel, change), move(500))
  await until('the new height', () => view.bounds().height !== 200)
  expect(view.bounds()).toEqual({ ...bounds, height: 500 })
  await view.close()
  expect(window.views()).toEqual([])
  expect(await windowManager.createBrowserView({ url: GROUND, windowId: 99, bounds })).toBeNull()
})
