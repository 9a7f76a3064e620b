import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { bindToast } from '../../../../foundation/toast.ts'
import { fileListBus, loginBus } from '../../../../store/buses.ts'
import { store } from '../../../../store/index.ts'
import { getShareTaskList, type ShareTask } from '../share-calls.ts'
import { getFastShareDownloadList, isAlreadyAsked } from './share-download-infos.ts'
import { onStopTaskShare } from './share-task-actions.ts'

let serve: (path: string, fields: any) => object
let said: string[]

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  said = []
  bindToast({
    success: text => said.push(text),
    error: text => said.push(text),
    loading(text) {
      said.push(text)
      return () => said.push(`no longer ${text}`)
    },
  })
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url, body }) {
        const { pathname, searchParams } = new URL(url)
        const fields = body ? JSON.parse(String(body)) : Object.fromEntries(searchParams)
        const reply = { code: 0, ...serve(pathname.split('/').at(-1)!, fields) }
        return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
      },
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('returns the previous page of shares if the requested page has become empty', async () => {
  serve = (_path, { _page }) => ({
    data: { list: Number(_page) <= 2 ? [{ share_id: 's' }] : [] },
    metadata: { _total: 100, _page: Number(_page) },
  })
  expect(await getShareTaskList({ _page: 3 })).toMatchObject({
    list: [{ share_id: 's', task_id: 's' }],
    metadata: { _page: 2 },
  })
  serve = () => ({ data: { list: [] }, metadata: { _total: 0 } })
  expect((await getShareTaskList({ _page: 3 })).list).toEqual([])
})

it.each([null, 'busy'])('fails if the service answers with %j instead of a list', async data => {
  serve = () => ({ data })
  await expect(getShareTaskList()).rejects.toThrow()
})

const pack = 'https://d.test/1?response-content-disposition=attachment%3Bfilename%3Da.zip'
const share = (pwd_id: string) => ({ pwd_id, title: 'a' }) as ShareTask

it('downloads a share only once if it is requested again while the service packs it', async () => {
  let polls = 0
  serve = (_path, { poll_times = 0 }) => {
    polls = poll_times
    return { data: { status: Number(poll_times >= 3), download_urls: poll_times >= 3 ? [pack] : [] } }
  }
  const first = getFastShareDownloadList(share('p1'))
  await vi.advanceTimersByTimeAsync(1500)
  expect([isAlreadyAsked(share('p1')), isAlreadyAsked(share('p2'))]).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(5000)
  expect(await first).toMatchObject([{ file_name: 'a.zip' }])
  const packing = '文件打包中，完成后会自动下载...'
  const over = `no longer ${packing}`
  expect([polls, said]).toEqual([3, [packing, over, packing, over]])
})

it('downloads a share even if the connection is lost while the service packs it', async () => {
  serve = (_path, { poll_times = 0 }) => {
    if (poll_times > 0 && poll_times < 4) throw Object.assign(new Error('lost'), { code: 'ECONNRESET' })
    return { data: { status: Number(poll_times > 0), download_urls: poll_times > 0 ? [pack] : [] } }
  }
  const downloads = getFastShareDownloadList(share('p3'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await downloads).toMatchObject([{ file_name: 'a.zip' }])
})

it('stops waiting for a share at the sign-out', async () => {
  serve = () => ({ data: { status: 0 } })
  const waiting = getFastShareDownloadList(share('p2'))
  await vi.advanceTimersByTimeAsync(10)
  loginBus.emit('logout')
  await vi.advanceTimersByTimeAsync(2000)
  expect([await waiting, vi.getTimerCount()]).toEqual([[], 0])
})

it.each([
  { goes: '/list/myshare/s1', end: '/list/myshare', refreshes: 0 },
  { goes: '/list/all', end: '/list/all', refreshes: 1 },
])('if the page $goes is open when a share stops, the client then shows the page $end', async step => {
  const place = { hash: '/list/myshare/s1' }
  vi.stubGlobal('location', place)
  let refreshes = 0
  const end = fileListBus.listen('REFRESH_SHARE_TAB', () => refreshes++)
  serve = () => {
    place.hash = step.goes
    return { status: 200 }
  }
  const task = { ...share(step.goes), share_id: 's1' }
  const stopping = onStopTaskShare({ task, isDetail: true, track() {}, refresh() {} })
  const question = store.getState().modal.modals.find(({ name }) => name === 'confirm_modal')
  question?.modalProps['onAnswer'](true)
  await vi.runAllTimersAsync()
  await stopping
  expect([place.hash, refreshes]).toEqual([step.end, step.refreshes])
  end()
  vi.unstubAllGlobals()
})
