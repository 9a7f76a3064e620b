import { join } from 'node:path'
import { sleep } from '#shared/sleep.ts'
import { atRest } from '../support/at-rest.ts'
import { folderHash, goTo, startSignedIn } from '../support/main-window.ts'

const UID = '1001'

/**
 * Takes pictures of the dialogs for files in the drive, of the picture viewer, of the recycle bin, and of the saved
 * files.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn()
  const { main, cloud } = running
  const { steer } = cloud
  const save = async (name: string) => {
    await main.waitForSelector('.kit-toast', { hidden: true })
    await atRest(main)
    await main.screenshot({ path: join(folder, `${name}.png`) })
  }
  const open = async (hash: string, row = '.list-row') => {
    await goTo(main, hash)
    await main.waitForSelector(row)
  }
  const openFolder = (path: string) => {
    const [first] = cloud.files.tree.children(UID, cloud.files.tree.byPath(UID, path)!.fid)
    return open(folderHash(cloud, UID, path), `[data-row-key="${first!.fid}"]`)
  }
  /** An entry of the menu of a row. */
  const choose = async (row: string, text: string) => {
    await main.click(`${row} .td-size`, { button: 'right' })
    await main.locator(`.operation-menu li::-p-text(${text})`).click()
  }
  const closeDialog = async () => {
    await main.locator('.kit-dialog-close').click()
    await main.waitForSelector('.kit-dialog', { hidden: true })
  }

  await cloud.steer.post(`/accounts/${UID}`, { member_type: 'SUPER_VIP' })
  await main.reload()
  await main.waitForSelector('.list-row')

  await choose('.list-row:nth-child(3)', '移动到')
  await main.waitForSelector('.folder-item:nth-child(3)')
  await main.locator('.folder-item:nth-child(3) .folder-title').click()
  await save('move-to')
  await main.locator('.path-selector-footer .new-folder-btn').click()
  await main.waitForSelector('.path-selector-container .input-edit')
  await save('move-to-new-folder')
  await closeDialog()
  await steer.post('/faults', { path: '/1/clouddrive/file/sort', times: 0, fault: { status: 500 } })
  await choose('.list-row:nth-child(3)', '移动到')
  await main.waitForSelector('.all-file-loading button')
  await save('move-to-failed')
  await steer.send('DELETE', '/faults')
  await closeDialog()

  await openFolder('/工作/方案')
  await main.mouse.click(700, 600, { button: 'right' })
  await main.waitForSelector('.operation-menu')
  await save('blank-menu')
  await main.keyboard.press('Escape')
  await main.hover('.list-row:has([data-tip=name]) ::-p-text(首页改版方案.txt)')
  await main.locator('.hoitem-history').click()
  await main.waitForSelector('.history-list .list-item')
  await save('version-history')
  await closeDialog()

  await openFolder('/旅行照片/2019 千岛湖')
  await save('pictures')
  await steer.post('/faults', { path: '/thumbnails/*', times: 0, fault: { held: true } })
  await main.locator('.list-row:nth-child(2) .filename-text').click()
  await main.waitForSelector('.placeholder-img')
  await sleep(800)
  await main.screenshot({ path: join(folder, 'picture-coming.png') })
  await steer.send('DELETE', '/faults')
  await main.waitForSelector('.real-img:not(.is-coming)')
  await save('picture')
  await main.mouse.move(600, 350)
  for (let step = 0; step < 5; step++) {
    await main.mouse.wheel({ deltaY: -100 })
    await sleep(50)
  }
  await save('picture-zoomed')
  await main.locator('.rotate-left-icon').click()
  await save('picture-turned')
  await main.locator('.delete-icon').click()
  await save('picture-delete')
  await main.locator('.confirm-default-ok').click()
  await main.locator('.viewer-cus .close').click()

  await open('/list/recycle')
  await save('recycle-bin')
  await main.click('.list-row:nth-child(2) .check-btn')
  await main.click('.list-row:nth-child(3) .check-btn')
  await save('recycle-bin-selected')
  await main.locator('.clean-recycle-bin-btn').click()
  await save('recycle-bin-question')
  await main.locator('.confirm-default-ok').click()
  await main.waitForSelector('.empty-style')
  await save('recycle-bin-empty')

  await open('/list/save')
  await save('saved-files')
  await main.locator('.of-folder').click()
  await main.waitForSelector('.list-breadcrumb .last:not(:first-child)')
  await save('saved-folder')
}
