import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { atRest } from '../support/at-rest.ts'
import { startSignedIn } from '../support/main-window.ts'

/**
 * Takes pictures of the settings window: of both tabs, of the warnings about missing folders, and of the dialog that
 * chooses a folder of the drive.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using signedIn = await startSignedIn()
  const { client, main } = signedIn
  await main.locator('aria/设置[role="button"]').click()
  const page = await client.page('modal-preference.html')
  const take = async (name: string) => {
    await atRest(page)
    await page.screenshot({ path: join(folder, `settings-${name}.png`) })
  }
  const downloads = await mkdtemp(join(tmpdir(), '下载-'))
  const change = (changes: object) =>
    main.evaluate(changes => store.dispatch.preference.change(changes), changes)
  await change({ downloadPosition: { where: downloads, enable: true } })
  await page.waitForFunction(() => document.querySelectorAll('.folder-problem').length === 0)
  await take('functions')

  await rm(downloads, { recursive: true })
  const nowhere = { where: [{ fid: 'nobody', name: '已删除的文件夹' }], enable: true, uid: '1001' }
  await change({ uploadPosition: nowhere })
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await page.waitForFunction(() => document.querySelectorAll('.folder-problem').length === 2)
  await take('gone')

  await page.locator('[aria-label="上传位置"] .folder-browse').click()
  await page.waitForSelector('.folder-item:nth-child(3)')
  await take('picker')
  await page.locator('.kit-dialog-close').click()

  await page.locator('aria/关于[role="tab"]').click()
  await take('about')
}
