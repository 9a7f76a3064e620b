import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { bindToast } from '../../foundation/toast.ts'
import { userInfo } from '../../foundation/user-info-cache.ts'
import { createStore } from '../create-store.ts'
import type { StoreOf } from '../model.ts'
import { models } from '../models.ts'
import { type PreviewRequest, provideFileActions } from './file-actions.ts'

let store: StoreOf<typeof models>
let opened: PreviewRequest[]
let toasts: string[]
let reply: object

const [downloadSelectedFiles, confirmAndDeleteFiles] = [() => {}, () => {}]

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  opened = []
  toasts = []
  bindToast({ success: () => {}, error: text => void toasts.push(text) })
  provideFileActions({
    openPreview: request => void opened.push(request),
    downloadSelectedFiles,
    confirmAndDeleteFiles,
  })
  const request = async () => {
    const status = 'message' in reply ? 400 : 200
    return { status, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
  }
  configureRequests({ platform: 'linux', http: { request } })
  store = createStore(models)
  userInfo.update({ uid: '1' })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it.each([
  { hash: '#/list/all/f9-a', otherParams: { parentDirFid: 'f9', sort: 'updated_at:desc' } },
  { hash: '#/list/recent', otherParams: { showDelete: false } },
  { hash: '#/list/video', otherParams: {} },
])('opens the image viewer with the options for the page $hash', async ({ hash, otherParams }) => {
  vi.stubGlobal('location', { hash })
  const [record, code] = [
    { fid: 'f1', file_name: 'a.png', size: 104_857_599 },
    { fid: 'f2', file_name: 'a.txt', preview_way: 'image_bit' },
  ]
  const method = { delete: confirmAndDeleteFiles, download: downloadSelectedFiles }
  expect(await store.dispatch.preview.open({ record, list: [record] })).toBe(true)
  await store.dispatch.preview.open({ record: code, needLog: false })
  expect(opened).toEqual([
    { record, list: [record], needLog: true, method, otherParams },
    { record: code, list: [], needLog: false, method, otherParams },
  ])
})

it('refuses pictures that are too large and files without a name', async () => {
  const { preview } = store.dispatch
  expect(await preview.open({ record: { fid: 'f1', file_name: 'a.png', size: 104_857_600 } })).toBe(false)
  await expect(preview.open({ record: { fid: 'f1' } })).rejects.toThrow('非标准可用的服务端文件对象')
  await preview.open({ record: { fid: 'f1', file_name: 'a.zip' } })
  expect(opened.map(({ method }) => method)).toEqual([{ download: downloadSelectedFiles }])
  expect(toasts).toEqual(['暂不支持大体积图片在线预览'])
})

it.each([
  { reply: { code: 0, data: { fid: 'f1', file_name: 'a', status: 0 } }, text: '云端文件已删除，预览失败' },
  { reply: { code: 21001, message: 'gone' }, text: '文件已被移除，无法打开' },
  { reply: { code: 26101, message: 'bad' }, text: '文件异常，暂无法打开' },
  { reply: { code: 14001, message: 'busy' }, text: '网络异常，请稍后重试' },
  { reply: { code: 0, data: { fid: 'f1', file_name: 'a.pdf', status: 1 } }, text: undefined },
])('opens a file by its id, or shows why it cannot: $text', async ({ reply: answer, text }) => {
  reply = answer
  await store.dispatch.preview.openWithFid({ fid: 'f1' })
  expect([toasts, opened.length]).toEqual(text ? [[text], 0] : [[], 1])
})

it('does not open a file whose details arrive only after the user has opened another file', async () => {
  reply = { code: 0, data: { fid: 'late', file_name: 'a.pdf', status: 1 } }
  const late = store.dispatch.preview.openWithFid({ fid: 'late' })
  await store.dispatch.preview.open({ record: { fid: 'next', file_name: 'b.pdf' } })
  await late
  expect(opened.map(({ record }) => record.fid)).toEqual(['next'])
})

it('waits for the data of the signed-in user before opening a film, and then opens only the film that was clicked last', async () => {
  userInfo.update({})
  const { open } = store.dispatch.preview
  const clicks = ['a.mp4', 'b.mp4'].map(file_name => open({ record: { fid: file_name, file_name } }))
  await new Promise(setImmediate)
  expect(opened).toEqual([])
  userInfo.update({ uid: '1' })
  expect(await Promise.all(clicks)).toEqual([false, true])
  expect(opened.map(({ record }) => record.fid)).toEqual(['b.mp4'])
})

it('shows a network error instead of opening a song if the data of the signed-in user cannot be loaded', async () => {
  userInfo.update({})
  vi.useFakeTimers()
  const opening = store.dispatch.preview.open({ record: { fid: 'a', file_name: 'a.mp3' } })
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  expect([await opening, toasts, opened]).toEqual([false, ['网络异常，请稍后重试'], []])
})
