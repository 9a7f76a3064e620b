import { atRest } from '../support/at-rest.ts'
import { startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'
import { openSearch } from '../support/search.ts'

/** The search field in the header, and the panel that opens over it. */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn()
  const { main, cloud } = running
  const save = picturesOf(main, folder)
  await main.waitForSelector('.list-row')
  await save('field')
  const search = await openSearch(main)
  await save('nothing-searched-yet')
  await main.keyboard.type('湖')
  await search.waitForSelector('.association-file-item')
  await atRest(search)
  await save('finds')
  await main.keyboard.type('底的宝藏')
  await search.waitForSelector('.asso-btn-link')
  await save('nothing-found')
  await search.locator('.asso-tabs-tab::-p-text(搜索全网)').click()
  await save('web')
  await search.locator('.search-clear').click()
  await save('web-empty')
  await search.locator('.asso-tabs-tab::-p-text(搜索网盘)').click()
  await cloud.steer.post('/faults', { path: '/2/clouddrive/file/search', times: 0, fault: { status: 500 } })
  await main.keyboard.type('照片')
  await search.waitForSelector('.search-retry')
  await save('failed')
  await cloud.steer.send('DELETE', '/faults')
  await search.locator('.search-retry').click()
  await search.waitForSelector('.association-file-item')
  for (const text of ['会议', '喀纳斯 2021', '关于湖泊四季光线变化与拍摄时间', '合同', '菜谱']) {
    await search.locator('#search-input').fill(text)
    await main.keyboard.press('Enter')
    await main.waitForSelector(`.asked::-p-text(${text})`)
    await openSearch(main)
  }
  await search.locator('.search-clear').click()
  await search.waitForSelector('.history-record')
  await save('history')
  await search.locator('.history-record .asso-btn-text').click()
  await save('history-clearing')
}
