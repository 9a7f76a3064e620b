import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import type {} from '../pages/store/store.ts'
import { atRest } from '../support/at-rest.ts'
import { startSignedIn } from '../support/main-window.ts'

const PRODUCTS = '/1/clouddrive/products/sold/scene'

/** Takes pictures of the payment dialog for different kinds of users, and of its error messages. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  async function open(main: Page): Promise<void> {
    await main.locator('.pc-member-entrance').click()
    await main.waitForSelector('.pay-code canvas, .code-cover')
  }
  async function save(main: Page, name: string): Promise<void> {
    await atRest(main)
    await main.screenshot({ path: join(folder, `${name}.png`) })
  }

  for (const [uid, name] of [
    ['1002', 'subscribed'],
    ['1003', 'top-member'],
    ['1004', 'plain-member'],
    ['1009', 'frozen'],
  ] as const) {
    await using running = await startSignedIn({ uid })
    await open(running.main)
    await save(running.main, name)
  }

  await using running = await startSignedIn({ uid: '1001' })
  const { main, cloud } = running
  const close = () => main.locator('.cashier-close').click()
  await main.setViewport({ width: 1200, height: 640 })
  await open(main)
  await save(main, 'buyer')
  await main.locator('.product-card::-p-text(1个月)').click()
  await main.waitForSelector('.coupon-clock')
  await main.waitForSelector('.pay-code canvas')
  await save(main, 'coupon')
  await main.locator('.pay-type.wechat').click()
  await main.locator('.tier-tab.zvip').click()
  await main.waitForSelector('.cashier.zvip .pay-code canvas')
  await save(main, 'top-tier')
  await main.hover('.app-sign')
  await main.waitForSelector('.app-download canvas')
  await save(main, 'mobile-app')
  await close()

  await cloud.steer.post('/accounts/1001', {
    resource_map: { pc_vip_terms_confirmed: [{ items: [{ type: 'vemlopan@other_ch=1' }] }] },
  })
  await main.evaluate(() => store.dispatch.user.updateAllInfo())
  await main.evaluate(() => store.dispatch.user.fetchUserAbTestType())
  await open(main)
  await main.waitForSelector('.code-cover')
  await save(main, 'agreement')
  await close()
  // The service can give the payment dialog a special title for users who open it with a certain button, such as
  // "homepage_top".
  await cloud.steer.post('/settings', { cashier_header: 'homepage_top' })
  await open(main)
  await main.waitForSelector('.custom-header')
  await save(main, 'custom-header')
  await close()

  const fault = { path: '/1/clouddrive/pc/preorder', times: 0, fault: { code: 33005 } }
  await cloud.steer.post('/faults', fault)
  await open(main)
  await main.locator('.cashier-retry').click()
  await main.waitForSelector('::-p-text(二维码获取失败)')
  await save(main, 'no-code')
  await close()

  await cloud.steer.post('/faults', { path: PRODUCTS, times: 0, fault: { status: 500 } })
  await main.reload()
  await main.locator('.pc-member-entrance').click()
  await main.waitForSelector('::-p-text(会员商品加载失败)')
  await save(main, 'no-products')
}
