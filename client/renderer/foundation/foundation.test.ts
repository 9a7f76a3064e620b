import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { shell } from '#shell/page'
import { getIconPicture } from '../icons/pictures.ts'
import { ClickRecorder } from './click-recorder.ts'
import { copyToClipboard } from './copy-to-clipboard.ts'
import {
  getShowCount,
  getStorage,
  increaseShowCount,
  readJsonStorage,
  setStorage,
  UID_GUIDE_STATE,
} from './local-storage.ts'
import { handleNeedRealName, realNameBus } from './real-name.ts'
import { stubLocalStorage } from './test-storage.ts'
import { bindToast } from './toast.ts'
import { applyUnzipNotice, type UnzipRow } from './unzip-notice.ts'
import { UserInfoEmitter, userInfo, userStorage } from './user-info-cache.ts'

let stored: Map<string, string>

beforeEach(() => {
  stored = stubLocalStorage()
  vi.stubGlobal('location', { href: 'https://page.test/index.html?uid=u7', pathname: '/index.html' })
  userInfo.update({})
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('emits "update" first, and then an event for each detail of the membership that has changed', () => {
  const user = new UserInfoEmitter()
  const emitted: string[] = []
  for (const name of ['update', 'type:change', 'total:capacity:change', 'use:capacity:change'] as const) {
    user.on(name, () => emitted.push(name))
  }
  const member = (member_type: string, total_capacity: number, use_capacity: number) =>
    user.update({ memberInfo: { member_type, total_capacity, use_capacity } })
  user.update({})
  member('NORMAL', 10, 5)
  expect(emitted.splice(0)).toEqual(['update', 'update'])
  member('VIP', 10, 6)
  expect(emitted).toEqual(['update', 'type:change', 'use:capacity:change'])
})

describe('the account record in web storage', () => {
  const old = { uid: 'u1', nickname: 'n', pus: 'secret', sToken: 's', kfToken: 'k', mobilekps: 'm' }

  it('the stored account record never contains a token, not even one that an old version stored', () => {
    userStorage.append(old)
    expect(stored.get('USER_INFO')).not.toMatch(/pus|oken|kps/)
    stored.set('USER_INFO', JSON.stringify(old))
    expect(userStorage.getInfo()).toEqual({ uid: 'u1', nickname: 'n' })
    userStorage.removeOldTokens()
    expect(JSON.parse(stored.get('USER_INFO')!)).toEqual({ uid: 'u1', nickname: 'n' })
  })

  it('marks a new sign-in as seen when the first page reads the stored account record', () => {
    userStorage.update({ uid: 'u1' })
    expect(userStorage.getInfo(true)).toEqual({ uid: 'u1' })
    expect(userStorage.getField('loginInThisTime')).toBe('1')
  })

  it('removes a broken account record', () => {
    vi.spyOn(console, 'warn').mockReturnValue()
    stored.set('USER_INFO', '{"uid":')
    expect(userStorage.getInfo()).toBeNull()
    expect(stored.size).toBe(0)
  })
})

it('stores values for all users together, or on request for each user separately', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  setStorage('backup_dir_count', 3)
  setStorage('a', { b: 1 }, true)
  userInfo.update({ uid: 'u8' })
  setStorage('a', [1], true)
  expect(Object.fromEntries(stored)).toEqual({ backup_dir_count: '3', u7_a: '{"b":1}', u8_a: '[1]' })
  expect([getStorage('a', true), getStorage('u7_a'), getStorage('none')]).toEqual(['[1]', { b: 1 }, null])
  stored.set('broken', '{x')
  expect([getStorage('broken'), readJsonStorage('broken', true)]).toEqual([null, {}])
})

it('counts how often each guide was shown, even if two are closed at the same time', async () => {
  userInfo.update({ uid: 'u1' })
  await Promise.all([increaseShowCount(UID_GUIDE_STATE, 'a'), increaseShowCount(UID_GUIDE_STATE, 'b')])
  expect([getShowCount(UID_GUIDE_STATE, 'a'), getShowCount(UID_GUIDE_STATE, 'b')]).toEqual([1, 1])
  expect(getShowCount(UID_GUIDE_STATE, 'c')).toBe(0)
})

it.each([
  { url: 'https://d.test/1/share', body: {}, event: 'needBindRealName' },
  {
    url: 'https://d.test/1/backup/setting?pr=x',
    body: { backup_content: [{ backup_type: 'WEIXIN', backup_dirs: ['/a', '/b'] }] },
    event: 'needBindRealName4Backup',
    detail: { dirPath: '/a', type: 'weixin' },
  },
  {
    url: 'https://d.test/1/backup/setting',
    body: { backup_content: [{ backup_type: 'NEW' }] },
    event: 'needBindRealName4Backup',
    detail: {},
  },
  { url: 'https://d.test/1/backup/setting', body: {}, event: undefined },
])('a request to $url that needs a phone number emits $event', ({ url, body, event, detail }) => {
  const seen: unknown[] = []
  const names = ['needBindRealName', 'needBindRealName4Backup'] as const
  const endings = names.map(name => realNameBus.listen(name, about => void seen.push([name, about])))
  handleNeedRealName(url, body)
  for (const end of endings) end()
  expect(seen).toEqual(event ? [[event, detail]] : [])
})

describe('desktop notifications for a user who has not used the client for some days', () => {
  const HOUR = 3_600_000
  const now = new Date(2024, 4, 10, 12).getTime()
  const series = ['s1', 's2'].map(series_id => ({
    series_id,
    title: `剧集 ${series_id}`,
    series_cnt: 12,
    update_time: now,
  }))
  const shown: any[] = []
  const services = {
    fetchRecentSeriesList: async () => ({ data: { series_list: series } }),
    showDesktopNotification: (notice: any) => void shown.push(notice),
  }
  const lastClick = (time: number) => setStorage('CLICK_RECORD', { arg1: 'c', from: '/', time }, true)

  it.each([
    { hours: 72, notices: 0 },
    { hours: 72.001, notices: 1 },
    { hours: 192, notices: 1 },
    { hours: 192.001, notices: 0 },
  ])('shows $notices notifications after $hours hours without a click', async ({ hours, notices }) => {
    shown.length = 0
    lastClick(now - hours * HOUR)
    await ClickRecorder.restore(services, now)
    expect(shown).toHaveLength(notices)
  })

  it('shows at most two notifications a day, an hour apart, each about another series of videos', async () => {
    shown.length = 0
    lastClick(now - 80 * HOUR)
    for (const hours of [0, 1, 1.01, 3]) await ClickRecorder.restore(services, now + hours * HOUR)
    expect(shown.map(notice => notice.bizParams.localTaskId)).toEqual(['s1', 's2'])
    expect(shown[0]).toMatchObject({
      type: 'inactiveTransfer',
      icon: getIconPicture('file-folder'),
      description: '合辑·12个  2024-05-10',
    })
  })
})

it('says "copied" only when the text is in the clipboard', async () => {
  const toasts: string[] = []
  bindToast({ success: text => toasts.push(text), error: text => toasts.push(`! ${text}`) })
  vi.spyOn(console, 'warn').mockReturnValue()
  const write = vi.spyOn(shell.clipboard, 'writeText')
  write.mockResolvedValueOnce()
  await copyToClipboard('a')
  write.mockRejectedValueOnce(new Error('no clipboard'))
  await copyToClipboard('a')
  expect(toasts).toEqual(['复制成功', '! 复制失败，请手动复制'])
})

it.each([
  { status: 0, shown: 0 },
  { status: 1, shown: 3 },
  { status: 2, shown: 6 },
  { status: 3, shown: -1 },
  { status: 4, shown: 5 },
])('a decompression in state $status is shown in state $shown', ({ status, shown }) => {
  const rows: UnzipRow[] = []
  const taskInfo = { taskId: 't', title: 'a.zip', size: 9 }
  applyUnzipNotice(
    { taskState: { status, progress: '35%' }, taskInfo },
    { unzipTasks: row => rows.push(...row) },
  )
  expect(rows).toMatchObject([{ id: 't', name: 'a.zip', size: 9, progress: 35, status: shown }])
  expect(rows[0]!.updateTime > 0).toBe(status === 2)
})
