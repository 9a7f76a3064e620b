import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { TestCloud } from '../cloud/testing.ts'
import { copyText, pastedText } from './support/clipboard.ts'
import { type SignedInClient, startBeside, startSignedIn } from './support/main-window.ts'
import { until } from './support/until.ts'

const OWNER = '1001'
const FRIEND = '1003'

let owner: SignedInClient
let friend: SignedInClient
let cloud: TestCloud

beforeAll(async () => {
  owner = await startSignedIn({ uid: OWNER })
  ;({ cloud } = owner)
  friend = await startBeside(cloud, FRIEND)
})
afterAll(async () => {
  await friend?.[Symbol.asyncDispose]()
  await owner?.[Symbol.asyncDispose]()
})
beforeEach(async () => {
  await cloud.steer.send('DELETE', '/faults')
  await owner.main.reload()
  await owner.main.waitForSelector('.section-main')
})

const tree = () => cloud.files.tree
const says = (page: Page, text: string) => page.waitForSelector(`.kit-toast ::-p-text(${text})`)

/** A folder in the owner's drive: "a.txt" is a file, "b/c.txt" one in a folder. */
function makeFolder(name: string, paths: readonly string[]): string {
  const { fid } = tree().createFolder(OWNER, '0', name)
  for (const path of paths) {
    const steps = path.split('/')
    const file_name = steps.pop()!
    const pdir_fid = steps.reduce(
      (parent, step) =>
        tree()
          .children(OWNER, parent)
          .find(row => row.file_name === step)?.fid ?? tree().createFolder(OWNER, parent, step).fid,
      fid,
    )
    tree().addFile(OWNER, { pdir_fid, file_name, content: cloud.files.contents.add(Buffer.from(path)) })
  }
  return fid
}

/** The paths of all files below a folder. */
const filesBelow = (uid: string, path: string) =>
  tree()
    .subtree(uid, tree().byPath(uid, path)!.fid)
    .filter(({ file_type }) => file_type === 1)
    .map(({ dir, file_name }) => `${dir}/${file_name}`.slice(path.length + 1))
    .sort()

async function openFolder(page: Page, fid: string): Promise<void> {
  await page.evaluate(fid => {
    location.hash = `/list/all/${fid}-x`
  }, fid)
  await page.waitForSelector('.list-row')
}

/** Selects rows by their names and clicks "分享". */
async function share(page: Page, names: readonly string[]): Promise<void> {
  for (const name of names) await page.locator(`.list-row [aria-label="${name}"]`).click()
  await page.locator('.operate-button-default-btn::-p-text(分享)').click()
  await page.waitForSelector('.create-fast-share-main')
}

it('what one user shares with a passcode, another opens by the copied text and saves', async () => {
  const names = Array.from({ length: 60 }, (_, index) => `相册/${index}.txt`)
  await openFolder(owner.main, makeFolder('给朋友', ['说明 & <b>.txt', ...names]))
  const { main } = owner
  await share(main, ['相册', '说明 & <b>.txt'])
  await main.type('.topic-val', '湖边的夏天')
  await main.locator('[aria-label="收件密码"]').click()
  await main.locator('.copy-share-link-btn').click()
  await main.locator('.share-result-main .copy-share-link-btn').click()
  await says(main, '复制成功')
  const text = await pastedText(main)
  expect(text).toMatch(/^「湖边的夏天」来自Vemlo网盘分享\n\S+\n密码：\w{4}$/)

  await copyText(friend.main, text)
  const notice = await friend.client.page('modal-notification.html')
  await notice.waitForSelector('::-p-text(湖边的夏天)')
  // The click opens it at once.
  await notice.locator('.notice-buttons button').click()
  const dialog = await friend.main.waitForSelector('.share-list-modal .share-rows')
  await dialog!.waitForSelector('::-p-text(说明 & <b>.txt)')
  await friend.main.locator('.share-td-name::-p-text(相册)').click()
  await friend.main.waitForSelector('.all-select-label')
  await until('the folder', () =>
    friend.main.$eval('.share-head', ({ textContent }) => textContent.includes('已选60项')),
  )
  await friend.main.locator('.share-row [aria-label="1.txt"]').click()
  await friend.main.locator('.btn-save').click()
  await says(friend.main, '保存成功')
  const wanted = names.map(name => name.replace('相册/', '')).filter(name => name !== '1.txt')
  expect(filesBelow(FRIEND, '来自：分享')).toEqual(wanted.sort())
  await friend.main.waitForSelector('.share-list-modal', { hidden: true })
})
