import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { atRest } from '../support/at-rest.ts'
import { startShellForTest } from '../support/shell.ts'

const TIERS = ['NORMAL', 'VIP', 'SUPER_VIP', 'Z_VIP', 'MINI_VIP', 'FAST_SVIP']
const WINDOW = { width: 1200, height: 768 }

/** Takes pictures of the main window's frame for users of each tier, with all shared controls in it. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using test = await startShellForTest({ answer: () => null })

  async function open(query: string, size = WINDOW): Promise<Page> {
    const { page } = await test.open({ url: `gallery.html?${query}`, ...size })
    await page.waitForSelector('.primary-navigation-box')
    await page.evaluate(() => document.fonts.ready)
    return page
  }
  async function save(page: Page, name: string) {
    await atRest(page)
    await page.screenshot({ path: join(folder, `${name}.png`) })
  }

  for (const tier of TIERS) {
    const page = await open(`tier=${tier}`)
    await page.hover('.home-user-box')
    await page.waitForSelector('.user-info-panel')
    await save(page, `tier-${tier.toLowerCase()}`)
    await page.close()
  }

  const page = await open('tier=SUPER_VIP')
  await page.hover('.phone-download-ico')
  await page.waitForSelector('.phone-download-qr-box')
  await save(page, 'phone')
  await page.hover('.plus-button-collection')
  await page.waitForSelector('.upload-drawer-box')
  await atRest(page)
  await page.hover('.upload-drawer-box > div:last-child')
  await page.waitForSelector('.main-operation-popover-item')
  await save(page, 'add-menu')
  await page.locator('button::-p-text(文件菜单)').click()
  await page.waitForSelector('.operation-menu')
  await save(page, 'menu')
  await page.evaluate(() => document.querySelector('.controls-sheet')!.scrollTo(0, 10_000))
  await page.mouse.click(600, 300)
  await save(page, 'controls')

  await save(await open('path=/transport/upload', { width: 1200, height: 640 }), 'transfers-lowest')
  await save(await open('path=/backup&tier=Z_VIP', { width: 1680, height: 1000 }), 'wide')
}
