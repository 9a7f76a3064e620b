import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame, Page } from 'puppeteer-core'
import type { MenuItem, OpenDialogOptions } from '#shell/host'
import { entryNamed, openedOver } from '../support/dialogs.ts'
import { startShellForTest } from '../support/shell.ts'

const FOLDERS = ['Desktop', 'Documents', 'Downloads', 'Pictures', 'Downloads/旅行照片', 'Downloads/项目资料']
const FILES = {
  'IMG_1.jpg': 1_230_000,
  'IMG_2.jpg': 2_460_000,
  'IMG_10.jpg': 980_000,
  '会议记录.mp4': 53_000_000,
  '2024年度报告.pdf': 640_000,
  '备份.zip': 12_000_000,
  '录音.mp3': 4_100_000,
  '说明.txt': 320,
}
const MENU: readonly MenuItem[] = [
  { label: '打开Vemlo网盘' },
  { type: 'separator' },
  { label: '设置', accelerator: 'CmdOrCtrl+,' },
  { label: '始终在最前', type: 'checkbox', checked: true },
  { label: '检查更新', enabled: false },
  { label: '更多', submenu: [{ label: '开发者工具(主窗口)' }, { label: '开发者工具(独立窗口)' }] },
  { type: 'separator' },
  { label: '退出', accelerator: 'CmdOrCtrl+Q' },
]

/**
 * Takes pictures of what the shell itself shows: dialogs for files, a message, a menu, desktop notifications, and the
 * error page for a web site that can't be reached.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  const home = await mkdtemp(join(tmpdir(), 'pictures-'))
  for (const name of FOLDERS) await mkdir(join(home, name), { recursive: true })
  const downloads = join(home, 'Downloads')
  for (const [name, size] of Object.entries(FILES)) await writeFile(join(downloads, name), Buffer.alloc(size))
  const realHome = process.env['HOME']
  process.env['HOME'] = home
  const test = await startShellForTest({ name: 'Vemlo网盘' })
  const { dialogs, windows } = test.shell
  const { window, page } = await test.open({ width: 1000, height: 680 })
  const take = (name: string, from: Page = page) => from.screenshot({ path: join(folder, `${name}.png`) })

  /** Opens a dialog for files, does something in it, saves a picture, and closes the dialog. */
  async function takeFiles(
    name: string,
    options: OpenDialogOptions,
    act: (dialog: Frame) => Promise<unknown>,
  ) {
    const asked = dialogs.showOpenDialog({ defaultPath: downloads, ...options }, window)
    const dialog = await openedOver(page, 'files')
    await entryNamed(dialog, '旅行照片')
    await act(dialog)
    await take(name)
    await dialog.locator('[aria-label="关闭窗口"]').click()
    await asked
  }

  try {
    await takeFiles('open-files', { properties: ['openFile', 'multiSelections'] }, async () => {
      for (const _ of [1, 2, 3]) await page.keyboard.press('ArrowDown')
      await page.keyboard.down('Shift')
      for (const _ of [1, 2]) await page.keyboard.press('ArrowDown')
      await page.keyboard.up('Shift')
    })
    const filters = [{ name: '图片', extensions: ['jpg', 'png'] }]
    await takeFiles('open-filtered', { filters }, async () => {})
    await takeFiles('open-folder', { properties: ['openDirectory'] }, async dialog => {
      await dialog.locator('[aria-label="新建文件夹"]').click()
      await dialog.waitForSelector('[aria-label="文件夹名称"]:focus')
    })
    await takeFiles('open-path', {}, async dialog => {
      await page.keyboard.type('~')
      await dialog.waitForSelector('[aria-label="路径"]:focus')
      await page.keyboard.type('/Do')
      await page.keyboard.press('Tab')
      await dialog.waitForSelector('[aria-label="匹配的路径"]')
    })

    const message = {
      title: '退出',
      message: '确定要退出Vemlo网盘吗？',
      detail: '还有 3 个文件正在上传，退出后会暂停。',
      buttons: ['退出', '取消'],
    }
    const answered = dialogs.showMessage(message, window)
    await openedOver(page, 'message')
    await take('message')
    await page.keyboard.press('Escape')
    await answered

    const chosen = dialogs.popupMenu(MENU, window, { x: 120, y: 90 })
    const menu = await openedOver(page, 'menu')
    for (const key of ['End', 'ArrowUp', 'ArrowRight'] as const) await page.keyboard.press(key)
    await menu.waitForSelector('[role="menu"] + [role="menu"]')
    await take('menu')
    await page.mouse.click(900, 600)
    await chosen

    /** Returns the page of one of the client's own windows when it contains the element `ready`. */
    const own = async (part: string, ready: string) => {
      const found = await windows.all().find(one => one.url.includes(part))!
      const opened = await test.page(found)
      await opened.waitForSelector(ready)
      return opened
    }
    await dialogs.showItemInFolder(join(downloads, '说明.txt'))
    await take('show-in-folder', await own('files', '[aria-selected="true"]'))

    await dialogs.showNotice({ title: '上传完成', body: '“旅行照片”等 128 个文件已上传到网盘' })
    await dialogs.showNotice({
      title: '空间不足',
      body: '您的网盘空间已使用 98%，升级会员可以获得更多空间，还可以享受更快的下载速度',
    })
    await take('notices', await own('notices', 'article + article'))

    await windows.openForeign('https://nobody.localhost:4443/help', { width: 800, height: 520 })
    await take('site-out-of-reach', await own('foreign', '#problem:not([hidden])'))
  } finally {
    await test.close()
    process.env['HOME'] = realHome
    await rm(home, { recursive: true })
  }
}
