import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { openList, type SignedInClient, startSignedIn } from './support/main-window.ts'
import { until } from './support/until.ts'

const UID = '1001'
const RECORDS = '/1/clouddrive/behavior/recent/list'

let running: SignedInClient
let main: Page

beforeAll(async () => {
  running = await startSignedIn({ uid: UID })
  main = running.main
})
afterAll(async () => {
  await running?.[Symbol.asyncDispose]()
})
beforeEach(() => running.cloud.steer.send('DELETE', '/faults'))

const tree = () => running.cloud.files.tree
const recent = () => running.cloud.files.recent
const fault = (path: string, what: object, times = 1) =>
  running.cloud.steer.post('/faults', { path, times, fault: what })

async function put(path: string, more: object = {}): Promise<string> {
  await running.cloud.steer.post('/files', { uid: UID, path, ...more })
  return tree().byPath(UID, path)?.fid ?? ''
}

/** Loads the list again, like a user who comes back from another list. */
async function openRecent(): Promise<void> {
  await openList(main, '/list/doc')
  await openList(main, '/list/recent')
}

/** The file names in each row, and where the files came from. */
const rows = () =>
  main.$$eval('.list-row', rows =>
    rows.map(row => {
      const text = (part: string) => row.querySelector(part)?.textContent ?? ''
      return `${text('.filename-flex-box')} ${text('.td-source')}`
    }),
  )
const row = (name: string) => `.list-row ::-p-text(${name})`
const crumbs = () => main.$$eval('.bcrumb-filename', names => names.map(name => name.textContent))
const listed = () => main.evaluate(() => store.getState().file.recent_sublist.list.map(({ fid }) => fid))
const selected = () =>
  main.evaluate(() => store.getState().file[store.getState().file.listType].selectedRowKeys)

async function scrollToEnd(count: number): Promise<void> {
  await until(`${count} files`, () =>
    main.evaluate(count => {
      const body = document.querySelector('.list-body')!
      body.scrollTo(0, body.scrollHeight)
      const { list, hasMore } = store.getState().file.recent_sublist
      return list.length >= count && !hasMore
    }, count),
  )
}

describe('the list of recent files', () => {
  it('shows the latest files first, from this and other devices', async () => {
    await openRecent()
    const here = [await put('/随手/一.txt'), await put('/随手/二.txt')]
    const there = await put('/随手/路上.txt')
    recent().add(UID, 'SAVE_TO', [there], { platform: 'IPHONE', device_name: '手机' })
    recent().add(UID, 'VIEW_FILE', here)
    await main.locator('[aria-label="刷新最近"]').click()
    await until('the new record', async () => (await rows())[0]?.includes('一.txt'))
    expect((await rows()).slice(0, 2)).toEqual(['一.txt、二.txt等2个文件 PC查看', '路上.txt iPhone云收藏'])
  })

  it('lists the files of an entry, of a video series, and of a frequently used folder', async () => {
    await openRecent()
    await main.locator(row('等2个文件')).click()
    await main.locator(row('二.txt')).wait()
    expect(await crumbs()).toEqual(['最近', '文档'])

    await openRecent()
    await main.locator('.series-card ::-p-text(四季湖光)').click()
    await main.locator(row('四季湖光 春 清晨.mp4')).wait()
    expect(await crumbs()).toEqual(['最近', '合辑'])
    await main.locator('.simple-menu-item::-p-text(冬)').click()
    await until('the videos of one tag', async () => (await listed()).length === 2)

    await openRecent()
    await main.locator('.folder-list-item ::-p-text(来自：分享)').click()
    await main.locator(row('一分钟看湖')).click()
    await until('the folder below', async () => (await crumbs()).at(-1) === '一分钟看湖')
    expect(await crumbs()).toEqual(['最近', '来自：分享', '一分钟看湖'])
  })

  it('shows a newly chosen upload folder among the pinned folders', async () => {
    await openRecent()
    const fid = tree().byPath(UID, '/工作/会议')!.fid
    await main.evaluate(fid => {
      const { preference } = store.getState()
      const where = [
        { name: '工作', fid: '' },
        { name: '会议', fid },
      ]
      store.dispatch.preference.replace({ ...preference, uploadPosition: { enable: true, where } })
    }, fid)
    await main.locator('.nav-all-file-item ::-p-text(最近)').click()
    await until('the pinned folder', () =>
      main.$$eval('.folder-list-item:has(.item-top) .item-title', names =>
        names.some(name => name.textContent === '会议'),
      ),
    )
  })

  it('selects a group with all its files, or each file alone', async () => {
    await openRecent()
    await main.locator('.list-row .expand-icon-wrap[aria-expanded=false]').click()
    await main.locator('.list-row:nth-child(3) .check-btn').wait()
    const tick = (index: number) => main.locator(`.list-row:nth-child(${index}) .check-btn`).click()
    const ticked = () =>
      main.$$eval('.list-row .check-btn', boxes =>
        boxes.slice(0, 3).map(box => box.getAttribute('aria-pressed') === 'true'),
      )
    await tick(1)
    expect(await ticked()).toEqual([true, true, true])
    expect(await selected()).toHaveLength(2)
    await tick(2)
    expect(await ticked()).toEqual([false, false, true])
    await tick(2)
    expect(await ticked()).toEqual([true, true, true])
    await tick(1)
    expect(await ticked()).toEqual([false, false, false])
  })

  it('moves all files of an entry, not only those that were loaded with the list', async () => {
    const count = 30
    await put('/随手/多/文件.txt', { count })
    const fids = tree()
      .children(UID, tree().byPath(UID, '/随手/多')!.fid)
      .map(({ fid }) => fid)
    recent().add(UID, 'OFFLINE_DOWNLOAD', fids)
    await openRecent()
    await main.locator('.list-row:first-child .check-btn').click()
    await main.locator('.operate-button-default-btn::-p-text(移动到)').click()
    await main.waitForSelector('.folder-item')
    const moved = await main.evaluate(() =>
      store
        .getState()
        .modal.modals.find(({ name }) => name === 'move_to')
        ?.modalProps['files'].map(({ fid }: { fid: string }) => fid),
    )
    expect([...moved].sort()).toEqual(fids.sort())
    await main.locator('.kit-dialog-close').click()
    await main.waitForSelector('.kit-dialog', { hidden: true })
    expect(await selected()).not.toEqual([])
  })

  it('renames a file in its row', async () => {
    const fid = await put('/随手/旧名.txt')
    recent().add(UID, 'SAVE_TO', [fid])
    await openRecent()
    await main.locator('.list-row:first-child .td-size').click()
    await main.keyboard.press('F2')
    await main.locator('.input-edit').fill('新名.txt')
    await main.keyboard.press('Enter')
    await until('the new name', () => tree().find(UID, fid)?.file_name === '新名.txt')
    await until('the renamed row', async () => (await rows())[0] === '新名.txt PC云收藏')
  })

  it.each([
    { why: 'with the same time', source: 'UPLOAD_FILE', count: 200 },
    { why: 'over several pages', source: 'UPLOAD_PIC', count: 250 },
  ])('lists all $count files of an entry $why', async ({ source, count }) => {
    await main.evaluate(() => localStorage.setItem('__rc_rq__', '{"ex_cat":""}'))
    await main.reload()
    await main.waitForSelector('.list-body')
    await openRecent()
    const { id, kind } = await until('the record', () =>
      main.evaluate(
        (source, count) => {
          const rows = store.getState().file.recent.list as any[]
          const row = rows.find(({ record }) => record.source === source && record.total_files === count)
          return (
            row && { id: row.record.record_id as string, kind: source === 'UPLOAD_PIC' ? 'image' : 'doc' }
          )
        },
        source,
        count,
      ),
    )
    await openList(main, `/list/recent/${kind}/${id}`)
    await scrollToEnd(count)
    expect(new Set(await listed()).size).toBe(count)
  })

  it('calls the day of pictures "today" or "yesterday", and updates this after midnight', async () => {
    await put('/随手/夜.jpg')
    await openRecent()
    const id = await until('the record', () =>
      main.evaluate(() => {
        const rows = store.getState().file.recent.list as any[]
        return rows.find(({ record }) => record.source === 'UPLOAD_PIC')?.record.record_id as string
      }),
    )
    await openList(main, `/list/recent/image/${id}`)
    const passDays = (days: number) =>
      main.evaluate(days => {
        const now = Date.now() + days * 86_400_000 - performance.now()
        Date.now = () => now + performance.now()
        document.dispatchEvent(new Event('visibilitychange'))
      }, days)
    await main.waitForSelector('.timeline-images ::-p-text(今天)')
    await passDays(1)
    await main.waitForSelector('.timeline-images ::-p-text(昨天)')
    await passDays(-1)
    await main.waitForSelector('.timeline-images ::-p-text(今天)')
  })
})

describe('the list of recent files after deletions, late answers and failed requests', () => {
  it('leaves out deleted files, and entries whose files are all deleted', async () => {
    const fids = [await put('/随手/留下.txt'), await put('/随手/删去.txt')]
    recent().add(UID, 'UNZIP', fids)
    await openRecent()
    expect((await rows())[0]).toBe('留下.txt、删去.txt等2个文件 PC云解压')
    running.cloud.files.recycled.add(UID, [fids[1]!])
    await main.locator('[aria-label="刷新最近"]').click()
    await until('the remaining file', async () => (await rows())[0] === '留下.txt PC云解压')
    running.cloud.files.recycled.add(UID, [fids[0]!])
    await openRecent()
    expect((await rows())[0]).not.toContain('留下.txt')
  })

  it('shows the files of the type that was clicked last, even if the answer to an earlier click comes later', async () => {
    await openRecent()
    await fault(RECORDS, { held: true })
    await main.locator('.simple-menu-item::-p-text(视频)').click()
    await main.locator('.simple-menu-item::-p-text(压缩包)').click()
    await main.locator(row('小说手稿.zip')).wait()
    const shown = await rows()
    await running.cloud.steer.send('DELETE', '/faults')
    await new Promise(done => setTimeout(done, 500)) // by then, the late answer has arrived
    expect(await rows()).toEqual(shown)
  })

  it('shows an empty list after an answer without entries, but an error after a failure', async () => {
    // The side bar may send the same request before the list does. So the test changes all answers, not only the first.
    await fault(RECORDS, { body: '{"status":200,"code":0,"message":"ok","data":{},"metadata":{}}' }, 0)
    await openRecent()
    await main.locator('::-p-text(近期没有该类文件)').wait()
    await running.cloud.steer.send('DELETE', '/faults')
    await fault(RECORDS, { drop: 'before' }, 0)
    await openRecent()
    await main.waitForSelector('.list-state[role=alert]')
    await running.cloud.steer.send('DELETE', '/faults')
    await main.locator('.list-state button').click()
    await main.waitForSelector('.list-row')
  })
})

describe('pictures by date', () => {
  it('pictures are grouped by year, month or day, and a whole group can be selected', async () => {
    const noon = (day: number) => new Date(2031, 0, day, 12).getTime()
    await put('/老照片/湖.jpg', { count: 3, from: noon(5), to: noon(5) + 2 * 3_600_000 })
    await put('/老照片/山.jpg', { from: noon(9), to: noon(9) })
    await openList(main, '/list/img')
    const dates = () => main.$$eval('.timeline-date', dates => dates.map(date => date.textContent))
    expect((await dates()).slice(0, 2)).toEqual(['2031年01月09日', '2031年01月05日'])
    await main.locator('[aria-label="选择2031年01月05日"]').click()
    expect(await selected()).toHaveLength(3)
    await main.locator('.image-list-grouping::-p-text(月)').click()
    expect((await dates())[0]).toBe('2031年01月')
    await main.locator('[aria-label="选择2031年01月"]').click()
    expect(await selected()).toHaveLength(4)
    await main.locator('.image-list-grouping::-p-text(年)').click()
    await main.locator('[aria-label="选择2031年"]').click()
    expect(await selected()).toEqual([])
  })

  it('pictures stay on the screen when they are grouped differently', async () => {
    await openList(main, '/list/img')
    await main.locator('.timeline-images').scroll({ scrollTop: 3000 })
    const first = () =>
      main.$eval('.timeline-images', box => {
        const { top } = box.getBoundingClientRect()
        const cards = [...box.querySelectorAll<HTMLElement>('.image-card-item')]
        return cards.find(card => card.getBoundingClientRect().bottom > top)?.dataset['rowKey']
      })
    await until('the pictures', async () => (await first()) !== undefined)
    const before = await first()
    for (const grouping of ['月', '年', '日']) {
      await main.locator(`.image-list-grouping::-p-text(${grouping})`).click()
      await until(`the same under ${grouping}`, () =>
        main.$eval(
          '.timeline-images',
          (box, key) => {
            const card = box.querySelector(`[data-row-key="${key}"]`)?.getBoundingClientRect()
            const { top, bottom } = box.getBoundingClientRect()
            return card !== undefined && card.bottom > top && card.top < bottom
          },
          before,
        ),
      )
    }
  })

  it('the user can filter the pictures by the program that they come from', async () => {
    await openList(main, '/list/img')
    await main.locator('.timeline-source-item::-p-text(QQ)').click()
    await until('the pictures', () =>
      main.evaluate(() => {
        const { place, loading, list } = store.getState().file.img
        return place === 'qq' && !loading && list.length > 0 && list.length < 100
      }),
    )
  })
})

it('a hint in the side bar appears only when the pointer has left the side bar', async () => {
  const hint = '.recent_tab_update_tips'
  await main.evaluate(() => store.dispatch.tips.close('recent_tab'))
  await main.waitForSelector(hint, { hidden: true })
  await main.hover('.nav-recycle')
  await main.evaluate(() =>
    store.dispatch.tips.open({ name: 'recent_tab', data: { text: '手机最近上传了3个文件' } }),
  )
  await main.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
  expect(await main.$(hint)).toBeNull()
  await main.mouse.move(600, 400)
  await main.waitForSelector(hint)
})
