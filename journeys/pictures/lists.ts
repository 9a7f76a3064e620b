import { folderHash, goTo, openList, startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'

const UID = '1001'
const SORT = '/1/clouddrive/file/sort'

/**
 * Takes pictures of the drive's lists, as rows and as thumbnails: with files, empty, while they load, and after an
 * error.
 */
export async function pictures({ folder }: { folder: string }): Promise<void> {
  await using running = await startSignedIn({ uid: UID })
  const { main, cloud } = running
  const save = picturesOf(main, folder)
  const open = (hash: string) => openList(main, hash)
  const openFolder = (path: string) => open(folderHash(cloud, UID, path))
  const view = (mode: 'list' | 'view') =>
    main.evaluate(mode => store.dispatch.file.changeViewMode(mode), mode)
  const row = (index: number) => `.list-row:nth-child(${index})`

  await main.waitForSelector('.list-row')
  await save('folders')
  await main.locator('.tips-close').click()

  await openFolder('/工作')
  await main.hover(`${row(2)} .filename-text`)
  await save('hovered')
  await main.hover(`${row(2)} .hoitem-more`)
  await main.waitForSelector('.hover-more-menu-wrap')
  await save('more')
  await main.click(`${row(1)} .check-btn`)
  await main.click(`${row(3)} .check-btn`)
  await save('selected')
  await main.click(`${row(3)} .td-size`, { button: 'right' })
  await main.waitForSelector('.list-item-contextmenu')
  await save('menu')
  await main.keyboard.press('Escape')
  await main.click(`${row(2)} .td-size`)
  await main.keyboard.press('F2')
  await main.waitForSelector('.input-edit')
  await save('renaming')
  await main.keyboard.press('Escape')
  await main.click('.fl-sort')
  await main.waitForSelector('.listfile-sort-menu')
  await save('sort-menu')
  await main.keyboard.press('Escape')
  await main.waitForSelector('.listfile-sort-menu', { hidden: true })
  await main.keyboard.press('Delete')
  await main.waitForSelector('::-p-text(确认删除)')
  await save('delete')
  await main.click('.confirm-default-cancel')

  await openFolder('/杂物间/奇怪的名字')
  await save('names')
  await openFolder('/杂物间/空文件夹')
  await save('empty')

  for (const type of ['video', 'doc', 'music', 'bt']) {
    await open(`/list/${type}`)
    await save(type)
    if (type !== 'music') continue
    await main.click(`${row(1)} .check-btn`)
    await save('music-selected')
  }
  await open(`/list/search?key=${encodeURIComponent('湖')}&from=enter`)
  await save('search')
  await open(`/list/search?key=${encodeURIComponent('没有这样的名字')}&from=enter`)
  await save('search-empty')

  await view('view')
  await openFolder('/手机相册')
  await main.click('.item:nth-child(2) .item-tit', { button: 'right' })
  await main.keyboard.press('Escape')
  await main.hover('.item:nth-child(4) .item-icon')
  await main.waitForSelector('.file-tooltips')
  await save('thumbnails')
  await openFolder('/杂物间/奇怪的名字')
  await save('thumbnails-names')
  await open('/list/video')
  await save('thumbnails-video')
  await view('list')

  await cloud.steer.post('/faults', { path: SORT, times: 0, fault: { held: true } })
  await goTo(main, '/list/all')
  await main.waitForSelector('.list-loading')
  await save('loading')
  await cloud.steer.send('DELETE', '/faults')
  await cloud.steer.post('/faults', { path: SORT, times: 0, fault: { drop: 'before' } })
  await openFolder('/工作')
  await save('failed')
  await cloud.steer.send('DELETE', '/faults')

  await openFolder('/杂物间/奇怪的名字')
  for (const [name, width, height] of [
    ['narrow', 960, 600],
    ['wide', 1920, 1000],
  ] as const) {
    await main.setViewport({ width, height })
    await main.click(`${row(2)} .td-size`)
    await save(name)
  }
}
