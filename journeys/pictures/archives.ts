import { join } from 'node:path'
import { atRest } from '../support/at-rest.ts'
import { goTo, startSignedIn } from '../support/main-window.ts'

const UID = '1002'

/**
 * Saves pictures of the dialogs for archives in all their states: while an archive opens, with its files, with the
 * question for its password, during and after unpacking, and with errors.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn({ uid: UID })
  const { main, cloud } = running
  const { steer, files } = cloud
  const save = async (name: string) => {
    await main.waitForSelector('.kit-toast', { hidden: true })
    await atRest(main)
    await main.screenshot({ path: join(folder, `${name}.png`) })
  }
  const fault = (path: string, what: object, times = 0) =>
    steer.post('/faults', { path: `/1/clouddrive/archive/${path}`, times, fault: what })
  const open = (name: string) => main.locator(`.list-row ::-p-text(${name})`).click({ count: 2 })
  const enter = (name: string) => main.locator(`.file-unzip-name::-p-text(${name})`).click({ count: 2 })
  const close = async () => {
    await main.locator('.kit-dialog-close').click()
    await main.waitForSelector('.kit-dialog', { hidden: true })
  }

  // The other sample user has archives. Copy them into this user's drive.
  const { fid } = files.tree.createFolder(UID, '0', '压缩包')
  for (const file of files.tree.children('1001', files.tree.byPath('1001', '压缩包')!.fid)) {
    const { file_name, content, size } = file
    files.tree.addFile(UID, { pdir_fid: fid, file_name, content: { id: content, size, md5: '' } })
  }
  files.tree.addFile(UID, {
    pdir_fid: fid,
    file_name: '十年影像.zip',
    content: files.contents.promise('noise:1', 13 * 1024 ** 3),
  })
  await goTo(main, `/list/all/${fid}-${encodeURIComponent('压缩包')}`)

  await fault('preview_tree', { held: true }, 1)
  await open('小说手稿')
  await main.waitForSelector('.opne-zip-loading')
  await main.screenshot({ path: join(folder, 'opening.png') })
  await steer.send('DELETE', '/faults')
  await main.waitForSelector('.file-unzip-name')
  await save('archive')
  await enter('注释')
  await main.waitForSelector('.file-unzip-name::-p-text(注释 2.txt)')
  await main.locator('.file-unzip-name::-p-text(注释 1.txt)').click()
  await main.locator('.file-unzip-name::-p-text(注释 2.txt)').click()
  await save('archive-chosen')
  await main.$eval('.ant-table-tbody-virtual-holder', body => body.scrollTo(0, 99_999))
  await save('archive-more')
  await main.locator('.breadcrumb-item').click()
  await enter('空文件夹')
  await main.waitForSelector('.empty-txt::-p-text(没有文件)')
  await save('archive-empty')
  await fault('preview_tree', { status: 500 })
  await main.locator('.breadcrumb-item').click()
  await main.waitForSelector('.retry-folder')
  await save('archive-failed')
  await steer.send('DELETE', '/faults')
  await main.locator('.retry-folder').click()
  await main.waitForSelector('.file-unzip-name')
  await main.locator('.change-way').click()
  await main.waitForSelector('.folder-item:nth-child(3)')
  await save('target')
  await main.locator('.path-selector-modal .kit-dialog-close').click()
  await close()

  await open('私人日记')
  await main.waitForSelector('.unzip-pwd-input')
  await save('password')
  await main.keyboard.type('4321')
  await main.keyboard.press('Enter')
  await main.waitForSelector('.unzip-pwd-tips::-p-text(密码错误)')
  await save('password-wrong')
  await main.keyboard.type('1234')
  await main.keyboard.press('Enter')
  await main.waitForSelector('.file-unzip-name')

  await steer.post('/tasks', { kind: 'unarchive', polls: 1, end: 'fail' })
  await steer.post('/faults', { path: '/1/clouddrive/task', times: 0, fault: { held: true } })
  await main.locator('.footer-open-btn').click()
  await main.waitForSelector('.decompressing')
  await save('running')
  await steer.send('DELETE', '/faults')
  await main.waitForSelector('.unzip-fail')
  await main.waitForSelector('.unzip [aria-label=重试]')
  await save('failed')
  await main.locator('.decompressing-close').click()

  await open('小说手稿')
  await main.locator('.footer-open-btn').click()
  await main.waitForSelector('.decompressing ::-p-text(文件解压成功)')
  await save('finished')
  await main.locator('.decompressing-close').click()

  await open('十年影像')
  await main.waitForSelector('.unzip-limit-modal')
  await save('too-large')
}
