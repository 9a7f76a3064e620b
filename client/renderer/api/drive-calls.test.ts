import { beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { unarchive } from './archives.ts'
import {
  createDriveFolder,
  deleteFiles,
  generalSearch,
  getCategoryFiles,
  getFilePathList,
  getSortedFileList,
  moveFiles,
  renameFile,
  searchFiles,
  updateServerTaskStatus,
} from './files.ts'
import { getRecentDirs } from './recent.ts'
import { RecycleApi } from './recycle-bin.ts'

let sent: Record<string, unknown>

beforeEach(() => {
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url, body }) {
        const { pathname, searchParams } = new URL(url)
        const fields = body ? JSON.parse(String(body)) : Object.fromEntries(searchParams)
        sent = { path: pathname.replace('/1/clouddrive/', ''), ...fields }
        const reply = { code: 0, data: { finish: true }, metadata: {} }
        return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
      },
    },
  })
})

it.each([
  {
    call: () => getSortedFileList({ sort: ['file_type:asc', 'updated_at:desc'] }),
    fields: {
      path: 'file/sort',
      pdir_fid: '0',
      _page: '1',
      _size: '100',
      _sort: 'file_type:asc,updated_at:desc',
    },
  },
  {
    call: () => getCategoryFiles({ category: 'bt', source: ['a', 'b'], labels: 'x' }),
    fields: { path: 'file/category', cat: 'bt', file_ext: 'torrent', source: 'a,b', labels: 'x' },
  },
  { call: () => generalSearch({ category: 'img' }), fields: { path: 'file/general_search', cat: 'image' } },
  {
    call: () => deleteFiles({ fids: ['f1'] }),
    fields: { action_type: 2, filelist: ['f1'], exclude_fids: [] },
  },
  {
    call: () => updateServerTaskStatus({ taskIds: ['t1'] }),
    fields: { op_type: 1, extra: { pwd: '', remember_pwd: false, conflict_mode: 3 } },
  },
  {
    call: () => RecycleApi.fetchList({ sortArr: ['file_type:asc', 'invisible_remain:desc', 'size'] }),
    fields: { path: 'file/recycle/list', _page: '1', _size: '50', sort: 'move_deep_recycle_at:desc,size' },
  },
  { call: () => RecycleApi.clearAll(), fields: { select_mode: 1, record_list: [] } },
  {
    call: () => RecycleApi.recover({ record_list: ['r1'], only_recycle: true }),
    fields: { path: 'file/recycle/recover', select_mode: 2, record_list: ['r1'], only_recycle: true },
  },
])('sends the drive service the fields $fields', async ({ call, fields }) => {
  await call()
  expect(sent).toMatchObject(fields)
})

it('loads lists even if the first request fails', async () => {
  const failed = new Set<string>()
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url }) {
        const { pathname } = new URL(url)
        if (!failed.has(pathname)) {
          failed.add(pathname)
          throw Object.assign(new Error('lost'), { code: 'ECONNRESET' })
        }
        return { status: 200, headers: {}, body: new TextEncoder().encode('{"code":0,"data":{}}') }
      },
    },
  })
  const lists = [
    getCategoryFiles({ category: 'doc' }),
    generalSearch({ category: 'img' }),
    searchFiles({ searchKey: 'a' }),
    getRecentDirs(),
    getFilePathList({ file_path: ['/来自：分享'] }),
    RecycleApi.fetchList(),
  ]
  expect(await Promise.all(lists)).toHaveLength(failed.size)
})

it('repeats a change if the answer was lost, but not if the service refused it', async () => {
  vi.useFakeTimers()
  const changes = () => [
    createDriveFolder({ parentFid: '0', fileName: 'a' }),
    renameFile({ fid: 'f1', fileName: 'b' }),
    moveFiles({ fids: ['f1'], targetFid: 'f2' }),
    deleteFiles({ fids: ['f1'] }),
    RecycleApi.recover({ record_list: ['r1'] }),
    RecycleApi.clearAll(),
  ]
  const attempts: string[] = []
  const service = (answer: (attempt: string) => string) =>
    configureRequests({
      platform: 'linux',
      http: {
        async request({ headers }) {
          const attempt = new Headers(headers).get('x-biz-retry')!
          attempts.push(attempt)
          return { status: 200, headers: {}, body: new TextEncoder().encode(answer(attempt)) }
        },
      },
    })
  service(attempt => {
    if (attempt === '0') throw Object.assign(new Error('too slow'), { code: 'TIMEOUT' })
    return '{"code":0,"data":{"finish":true}}'
  })
  const done = Promise.all(changes())
  await vi.runAllTimersAsync()
  expect(await done).toHaveLength(6)
  expect(attempts.sort()).toEqual([...Array(6).fill('0'), ...Array(6).fill('1')])

  attempts.length = 0
  service(() => '{"code":23008,"message":"taken"}')
  const refused = await Promise.allSettled(changes())
  vi.useRealTimers()
  expect(refused.map(({ status }) => status)).toEqual(Array(6).fill('rejected'))
  expect(attempts).toEqual(Array(6).fill('0'))
})

it('gives each change its own idempotency key, which stays the same in repeated attempts', async () => {
  vi.useFakeTimers()
  const seen: (string | null)[][] = []
  configureRequests({
    platform: 'linux',
    http: {
      async request({ headers }) {
        const sent = new Headers(headers)
        seen.push([sent.get('idempotency-key'), sent.get('x-biz-retry')])
        if (seen.length === 2) throw Object.assign(new Error('refused'), { code: 'ECONNREFUSED' })
        return { status: 200, headers: {}, body: new TextEncoder().encode('{"code":0,"data":{}}') }
      },
    },
  })
  await deleteFiles({ fids: ['f1'] })
  const again = deleteFiles({ fids: ['f1'] })
  await vi.runAllTimersAsync()
  await again
  vi.useRealTimers()
  const [[first], [second]] = seen as [string[], string[]]
  expect(second).not.toBe(first)
  expect(seen).toEqual([
    [first, '0'],
    [second, '0'],
    [second, '1'],
  ])
})

it('leaves out optional fields that were not given', async () => {
  await updateServerTaskStatus({ taskIds: ['t1'], opType: 0 })
  expect(sent).toEqual({ path: 'task/status', task_ids: ['t1'], op_type: 0 })
  await unarchive({ fid: 'f1' })
  expect(sent).not.toHaveProperty('to_pdir_fid')
})
