import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { startClient } from '#journeys/support/client.ts'
import { signInWays } from '#journeys/support/sign-in.ts'
import { until } from '#journeys/support/until.ts'
import { startTestCloud } from '../../cloud/testing.ts'

/** The frame of the main window for a user of each tier, and what opens from it. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  const cloud = await startTestCloud({ seed: 'default' })
  const client = await startClient({ dataDir: cloud.dataDir })
  const save = async (page: Page, name: string) => {
    await page.screenshot({ path: join(folder, `${name}.png`) })
  }
  try {
    const ways = signInWays(cloud, await client.page('login-window.html'))
    await ways.confirm(await ways.code('wechat'), '1002')
    const main = await client.page('index.html')
    const { nickname } = cloud.cloud.users.find('1002')!
    await until('the name', async () =>
      (await main.evaluate(() => document.body.textContent))?.includes(nickname),
    )
    await save(main, 'frame')
    await main.hover('.home-user-box')
    await main.waitForSelector('.user-info-panel')
    await new Promise(done => setTimeout(done, 500))
    await save(main, 'user-panel')
    await main.hover('.phone-download-ico')
    await main.waitForSelector('.qrcode-ico')
    await new Promise(done => setTimeout(done, 500))
    await save(main, 'phone')
  } finally {
    await client.quit()
    await cloud.close()
  }
}
