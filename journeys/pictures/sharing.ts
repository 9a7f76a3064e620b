import { join } from 'node:path'
import type {} from '../../client/renderer/windows/main-window/sharing/share-model.ts'
import { atRest } from '../support/at-rest.ts'
import { goTo, startSignedIn } from '../support/main-window.ts'

const UID = '1001'

/**
 * Takes pictures of the dialogs for sharing files, of a share that the user has received, and of the list of the user's
 * own shares.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn()
  const { main, cloud } = running
  const { steer } = cloud
  const save = async (name: string, { withToast = false } = {}) => {
    if (!withToast) await main.waitForSelector('.kit-toast', { hidden: true })
    await atRest(main)
    await main.screenshot({ path: join(folder, `${name}.png`) })
  }
  const closeDialog = async () => {
    await main.locator('.ant-modal-wrap:not([style*="none"]) .kit-dialog-close').click()
    await main.waitForSelector('.ant-modal-wrap:not([style*="none"])', { hidden: true })
  }
  const share = async (...rows: number[]) => {
    for (const row of rows) await main.click(`.list-row:nth-child(${row}) .check-btn`)
    await main.locator('.operate-button-default-btn::-p-text(分享)').click()
  }
  const copied = (text: string) =>
    main.evaluate(text => store.dispatch.share.onClipboardChange({ text, notify: false }), text)

  await main.waitForSelector('.list-row')
  await main.hover('.list-row:nth-child(3)')
  await save('row')
  await share(3)
  await main.waitForSelector('.create-fast-share-main')
  await save('settings')
  await main.type('.topic-val', '湖边的夏天和秋天，还有去年冬天在山里拍的那些照片和视频')
  await main.click('[aria-label="收件密码"]')
  await save('settings-topic')
  await main.locator('.copy-share-link-btn').click()
  await main.waitForSelector('.share-result-main')
  await save('result')
  await closeDialog()

  await share(4, 5)
  await main.waitForSelector('.create-fast-share-main')
  await main.click('[aria-label="收件密码"]')
  await main.click('[aria-label="分别生成链接"]')
  await save('settings-several')
  await main.locator('.copy-share-link-btn').click()
  await main.waitForSelector('.batch-share-result-modal .file-row')
  await save('batch-result')
  await closeDialog()

  await steer.post(`/accounts/${UID}`, { barred: ['share'] })
  await share()
  await main.locator('.copy-share-link-btn').click()
  await main.waitForSelector('.message-wrap.show-in-screen')
  await save('account-refused')
  await steer.post(`/accounts/${UID}`, { barred: [] })
  await closeDialog()
  await steer.post('/files', { uid: UID, path: '/很多/湖边的照片.jpg', count: 101 })
  const { fid } = cloud.files.tree.byPath(UID, '/很多')!
  await goTo(main, `/list/all/${fid}-${encodeURIComponent('很多')}`)
  await main.waitForSelector('.list-row ::-p-text(湖边)')
  await main.click('.tr-header .check-btn')
  await main.waitForSelector('.tr-header .checked')
  await share()
  await main.waitForSelector('.create-more-share-footer')
  await save('too-many')
  await closeDialog()

  const shares: { title: string; share_url: string }[] = (await steer.get('/shares', { uid: '1002' })).body
  const link = (title: string) => shares.find(share => share.title === title)!.share_url
  await copied(link('湖光摄影精选'))
  await main.waitForSelector('.share-list-modal .share-row')
  await save('share')
  await main.click('.share-list-modal .ant-pagination-item-2')
  await main.waitForSelector('.share-list-modal .ant-pagination-item-2.ant-pagination-item-active')
  await save('share-page')
  await closeDialog()
  await copied(link('生活文档'))
  await main.waitForSelector('.illegal-file-icon', { visible: true })
  await save('share-filtered')
  await main.locator('.report-btn').click()
  const form = await main.waitForFrame(frame => frame.url().includes('/pages/report-share'))
  await form.waitForSelector('form')
  await save('report')

  await main.reload()
  const open = async (hash: string, ready: string) => {
    await goTo(main, hash)
    await main.waitForSelector(ready)
  }
  await open('/list/myshare', '.share-task-row')
  await main.hover('.share-task-row:nth-child(5) .share-task-settings')
  await main.waitForSelector('.share-settings-tip')
  await save('my-shares')
  await main.click('.share-task-row:nth-child(1) .share-tool-more')
  await main.waitForSelector('.menu-list')
  await save('my-shares-menu')
  await main.locator('.menu-list li::-p-text(停止分享)').click()
  await main.waitForSelector('.confirm-default-ok')
  await save('my-shares-stop')
  await main.locator('.confirm-default-cancel').click()
  await main.waitForSelector('.kit-dialog', { hidden: true })
  const own: { title: string; pwd_id: string; share_id: string }[] = (
    await steer.get('/shares', { uid: UID })
  ).body
  await open(
    `/list/myshare/${own.find(({ title }) => title.includes('喀纳斯'))!.pwd_id}`,
    '.share-detail-row',
  )
  await main.click('.share-detail-row')
  await main.waitForSelector('.breadcrumb-wrap .bread-item:nth-child(3)')
  await save('my-share')
  await main.click('.view-menu .view')
  await main.waitForSelector('.share-detail-grid')
  await save('my-share-tiles')
  await steer.post('/faults', { path: '/1/clouddrive/share/mypage/detail', times: 0, fault: { status: 500 } })
  await open('/list/myshare', '.my-shares-state button')
  await save('my-shares-failed')
  await steer.send('DELETE', '/faults')
  const user = cloud.signIn({ uid: UID })
  for (const { share_id } of own) {
    await user.post('/1/clouddrive/transfer_share/mypage/upd', { share_id, status: 0 })
  }
  await main.click('.my-shares-state button')
  await main.waitForSelector('.my-shares-state ::-p-text(赶紧分享试试看)')
  await save('my-shares-empty')
}
