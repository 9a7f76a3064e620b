import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { bindToast } from '../../../foundation/toast.ts'
import { createStore } from '../../../store/create-store.ts'
import type { StoreOf } from '../../../store/model.ts'
import { models } from '../../../store/models.ts'
import { awardModel } from './award-model.ts'
import { isBannerForPage } from './banner-record.ts'
import { validityOf } from './upload-award-detail.tsx'

const all = { ...models, award: awardModel }
const opened = vi.hoisted(() => [] as object[])
vi.mock(import('./open-dialogs.ts'), () => ({
  openRightReceive: (award: object) => void opened.push(award),
  openAwardDetail: () => {},
}))

let store: StoreOf<typeof all>
let asked: string[]
let answers: Record<string, object | (() => Promise<object>)>

const upload = (task_status: number, distribute_status = 0) => ({
  ...{ target_user: true, distribute_status },
  task_list: [{ title: '上传2个文件', target_val: 2, finish_val: 2, task_status }],
})

beforeEach(() => {
  opened.length = 0
  asked = []
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.stubGlobal('location', { hash: '#/list/all' })
  bindToast({ success: () => {}, error: () => {} })
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url }) {
        const name = new URL(url).pathname.split('/clouddrive/')[1]!
        asked.push(name)
        const found = answers[name]
        const data = typeof found === 'function' ? await found() : found
        const reply = data ? { code: 0, data } : { code: 14007, message: 'no' }
        return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
      },
    },
  })
  store = createStore(all)
  store.dispatch.user.SET_STATE({ uid: 'u1' })
  vi.spyOn(store.dispatch.modal, 'pushModal').mockImplementation(async ({ modalProps }) => {
    opened.push(modalProps!)
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const takes = () => asked.filter(name => name.endsWith('take')).length
const given = { main_title: '上传奖励', list: [{ func_detail: { extend_capacity: '5' }, expired_at: 9 }] }

it('claims an award only once, when it is due, and shows it', async () => {
  answers = { 'distribute/pc/upload/act/detail': upload(0), 'distribute/pc/upload/act/take': given }
  await store.dispatch.award.receiveAward()
  expect([takes(), opened]).toEqual([0, []])

  answers['distribute/pc/upload/act/detail'] = upload(1)
  await Promise.all([store.dispatch.award.receiveAward(), store.dispatch.award.receiveAward()])
  expect(opened).toEqual([{ title: '上传奖励', capacity: 5, expired: 9 }])

  answers['distribute/pc/upload/act/detail'] = upload(1, 1)
  await store.dispatch.award.receiveAward()
  expect(takes()).toBe(1)
})

it('shows no award if the service refuses it, and does not even request one on the transfer page', async () => {
  answers = { 'distribute/pc/upload/act/detail': upload(1) }
  await store.dispatch.award.receiveAward()
  expect(opened).toEqual([])
  asked = []
  vi.stubGlobal('location', { hash: '#/transport/upload' })
  await store.dispatch.award.receiveAward()
  expect(asked).toEqual([])
})

it('does not show an award to a user who has left the file lists meanwhile', async () => {
  const take = async () => {
    vi.stubGlobal('location', { hash: '#/backup' })
    return given
  }
  answers = { 'distribute/pc/upload/act/detail': upload(1), 'distribute/pc/upload/act/take': take }
  await store.dispatch.award.receiveAward()
  expect([takes(), opened]).toEqual([1, []])
})

it('loads the details of a promotion even if the first request fails', async () => {
  const detail = vi.fn(async () => upload(0))
  detail.mockRejectedValueOnce(Object.assign(new Error('lost'), { code: 'ECONNRESET' }))
  answers = { 'distribute/pc/upload/act/detail': detail }
  await store.dispatch.award.fetchAwardDetail()
  expect(store.getState().award.pc_upload_distribute.target_user).toBe(true)
})

it('asks again for the backup awards if the first requests fail', async () => {
  vi.useFakeTimers()
  const list = vi.fn(async () => [{ sid: 's1' }])
  const lost = Object.assign(new Error('lost'), { code: 'ECONNRESET' })
  list.mockRejectedValueOnce(lost).mockRejectedValueOnce(lost)
  answers = { 'activ/right/list': list }
  const right_info = { act_assets: [{ assets_id: 's1' }] }
  void store.dispatch.award.fetchRightList({ act_id: 'a', right_info, firstFetch: false })
  await vi.runAllTimersAsync()
  expect(store.getState().award.activ_right.showEntry).toBe(true)
  vi.useRealTimers()
})

it('stops asking for the awards of a user who has signed out', async () => {
  vi.useFakeTimers()
  const list = vi.fn().mockRejectedValue(Object.assign(new Error('lost'), { code: 'ECONNRESET' }))
  answers = { 'activ/right/list': list }
  void store.dispatch.award.fetchRightList({ act_id: 'a', right_info: {}, firstFetch: false })
  await vi.advanceTimersByTimeAsync(1000)
  const before = list.mock.calls.length
  expect(before).toBeGreaterThan(0)
  store.dispatch.user.SET_STATE({ uid: 'u2' })
  await vi.runAllTimersAsync()
  expect(list).toHaveBeenCalledTimes(before)
  vi.useRealTimers()
})

it('claims no award for a user who has just signed out, and does not offer it to the next user', async () => {
  const detail = async () => {
    store.dispatch.user.SET_STATE({ uid: 'u2' })
    return upload(1)
  }
  answers = { 'distribute/pc/upload/act/detail': detail, 'distribute/pc/upload/act/take': given }
  await store.dispatch.award.receiveAward()
  expect(takes()).toBe(0)
  expect(store.getState().award.pc_upload_distribute.target_user).toBe(false)
})

it('shows each banner on the pages that the service has chosen, and hides promotions from users who cannot take part', () => {
  const button = (click_type: string) => ({ text: '去看看', click_type })
  const isShown = (banner: object, isTarget = false) =>
    isBannerForPage({ text: 't', pages: ['list_img'], ...banner }, '/list/img', isTarget)
  expect(isShown({})).toBe(true)
  expect(isShown({ text: '' })).toBe(false)
  expect(isShown({ pages: [] })).toBe(false)
  expect(isShown({ pages: ['list_all'] })).toBe(false)
  expect(isShown({ pages: ['all'] })).toBe(true)
  expect(isShown({ pages: ['list_all'], button: button('add_backup') })).toBe(true)
  expect(isShown({ button: button('pc_act') })).toBe(false)
  expect(isShown({ button: button('pc_act') }, true)).toBe(true)
})

it('says how long extra space is valid', () => {
  expect([7, 30, 365, 9999, -1].map(validityOf)).toEqual(['7天', '1个月', '1年', '永久', '永久'])
})
