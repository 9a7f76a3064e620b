import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { createStore } from '../create-store.ts'
import type { StoreOf } from '../model.ts'
import { models } from '../models.ts'

let store: StoreOf<typeof models>
let replies: Record<string, object | undefined>
let asked: string[]

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  asked = []
  const request = async ({ url }: { url: string }) => {
    const path = new URL(url).pathname.replace('/1/clouddrive/', '')
    asked.push(path)
    const body = new TextEncoder().encode(JSON.stringify({ code: 0, ...replies[path] }))
    return { status: 200, headers: {}, body }
  }
  configureRequests({ platform: 'linux', http: { request } })
  store = createStore(models)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function settle(work: Promise<any>): Promise<unknown> {
  const end = work.catch(({ name, code, message }) => ({ name, code, message }))
  await vi.runAllTimersAsync()
  return end
}

it('checks whether a new folder exists after the service has returned an error', async () => {
  replies = { file: { code: 14001 }, 'file/sort': { data: { list: [] }, metadata: { _total: 0 } } }
  const work = store.dispatch.file.createFolder({ parentFid: '0', fileName: 'a' })
  expect(await settle(work)).toMatchObject({ code: 14001 })
  expect(asked).toEqual(['file', 'file/sort'])
})

it('sends two new names of a file one after the other, in the order in which they were given', async () => {
  const heard: string[] = []
  const answers: (() => void)[] = []
  const request = async ({ body }: { body?: unknown }) => {
    heard.push(JSON.parse(String(body)).file_name)
    await new Promise<void>(resolve => answers.push(resolve))
    return { status: 200, headers: {}, body: new TextEncoder().encode('{"code":0}') }
  }
  configureRequests({ platform: 'linux', http: { request } as never })
  const names = ['a', 'ab'].map(fileName => store.dispatch.file.rename({ fid: 'f', fileName }))
  await vi.advanceTimersByTimeAsync(1)
  expect(heard).toEqual(['a'])
  answers[0]!()
  await vi.advanceTimersByTimeAsync(1)
  answers[1]!()
  await Promise.all(names)
  expect(heard).toEqual(['a', 'ab'])
})

type FileEffects = (typeof store)['dispatch']['file']

it.each([
  {
    what: 'restored from the recycle bin',
    from: 'recycle',
    work: (file: FileEffects) => file.recoverRecyleFile({ record_list: ['r1'] }),
    to: 'all',
    path: 'file/sort',
    rows: [[], ['f']],
  },
  {
    what: 'deleted',
    from: 'all',
    work: (file: FileEffects) => file.del({ fids: ['f'] }),
    to: 'recycle',
    path: 'file/recycle/list',
    rows: [[], ['f']],
  },
  {
    what: 'moved to another folder',
    from: 'doc',
    work: (file: FileEffects) => file.move({ fids: ['f'], targetFid: 'other' }),
    to: 'all',
    path: 'file/sort',
    rows: [['f'], []],
  },
] as const)('updates a list that the user opens while a file is being $what', async change => {
  const { from, work, to, path, rows } = change
  const { file } = store.dispatch
  const listWith = (fids: readonly string[]) => {
    const total = fids.length
    replies[path] = { data: { list: fids.map(fid => ({ fid })), total }, metadata: { _total: total } }
  }
  const begun = { data: { task_id: 't' } }
  const done = { data: { finish: true, status: 2 } }
  replies = { 'file/recycle/recover': begun, 'file/delete': begun, 'file/move': begun, task: done }
  file.showList({ listType: from, sort: [] })
  const ended = work(file)
  listWith(rows[0])
  file.showList({ listType: to, sort: [] })
  await file.loadTableFiles({ listType: to, fid: 'folder' })
  listWith(rows[1])
  await settle(ended)
  expect(store.getState().file[to].list.map(({ fid }) => fid)).toEqual(rows[1])
})
