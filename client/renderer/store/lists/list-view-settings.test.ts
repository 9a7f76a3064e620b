import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FolderReply } from '../../api/files.ts'
import { stubLocalStorage } from '../../foundation/test-storage.ts'
import {
  consumeRecentFolder,
  createAllListState,
  EViewMode,
  filterUnconsumedRecentFolders,
  getStoredSort,
  readViewMode,
  saveRootList,
  saveSortChoice,
  saveViewMode,
  toListSort,
} from './list-view-settings.ts'

let kept: Map<string, string>

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  kept = stubLocalStorage()
  openAt('#/list/all')
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

function openAt(hash: string, uid = '7'): void {
  vi.stubGlobal('location', { hash, href: `https://client.test/index.html?name=main&uid=${uid}${hash}` })
}

it.each([
  {
    list: 'video',
    choice: 'category:asc',
    all: 'category:asc',
    normal: 'updated_at:desc',
    sub: 'updated_at:desc',
  },
  {
    list: 'all',
    choice: 'file_name:asc',
    all: 'file_name:asc',
    normal: 'file_name:asc',
    sub: 'file_name:asc',
  },
  { list: 'doc', choice: 'size:desc', all: 'size:desc', normal: 'size:desc', sub: 'updated_at:desc' },
  {
    list: 'save',
    choice: 'size:desc',
    all: 'updated_at:desc',
    normal: 'updated_at:desc',
    sub: 'updated_at:desc',
  },
])(
  'after the user sorts "$list" by $choice, sorts "all" by $all and "music" by $normal',
  ({ list, choice, all, normal, sub }) => {
    saveSortChoice(list, choice)
    expect(['all', 'music', 'recent_sublist', 'img'].map(getStoredSort)).toEqual([
      all,
      normal,
      sub,
      'l_created_at:desc',
    ])
  },
)

it('lists folders first when sorting by size, and sorts files of one type by time', () => {
  expect(['size:desc', 'category:asc', 'file_name:desc'].map(toListSort)).toEqual([
    ['file_type:asc', 'size:desc'],
    ['category:asc', 'updated_at:asc'],
    ['file_name:desc'],
  ])
})

const reply = {
  data: { list: [{ fid: 'f1' }], recent_file_list: [] },
  metadata: { _page: 1, _total: 250 },
} as unknown as FolderReply

it('shows the stored rows of the root folder at the start, but not in other lists or to other users', () => {
  saveRootList(reply)
  for (const hash of ['#/list/all', '#/list/all/', '', '#/']) {
    openAt(hash)
    const list = createAllListState()
    expect(list).toMatchObject({
      place: '0',
      list: [{ fid: 'f1' }],
      total: 250,
      hasMore: true,
      loading: false,
    })
  }
  openAt('#/list/all', '8')
  expect(createAllListState().list).toEqual([])
  for (const hash of ['#/list/all/f1-a', '#/list/video']) {
    openAt(hash)
    expect(createAllListState()).toMatchObject({ place: '', list: [], loading: true })
  }
})

it('uses defaults if stored settings are broken, and goes on if nothing can be stored', () => {
  for (const key of ['_pc_sort_all', '7_list:viewmode', '7_list:all_root']) kept.set(key, '{"broken')
  expect([getStoredSort('all'), readViewMode()]).toEqual(['updated_at:desc', 'list'])
  expect(createAllListState()).toMatchObject({ list: [], loading: true })
  kept.set('7_list:all_root', '{"result":{}}')
  expect(createAllListState()).toMatchObject({ list: [], loading: true })

  saveViewMode(EViewMode.THUMBNAIL)
  expect(readViewMode()).toBe('view')
  localStorage.setItem = () => {
    throw new Error('full')
  }
  saveViewMode(EViewMode.LIST)
  saveRootList(reply)
  consumeRecentFolder('f1')
  expect(readViewMode()).toBe('view')
})

it('remembers the last thirty folders that were opened', () => {
  vi.useFakeTimers({ now: 1000 })
  const changed = (fid: string, recent_created_at: number) => ({ fid, event_extra: { recent_created_at } })
  for (let n = 0; n < 30; n++) {
    vi.setSystemTime(1000 + n)
    consumeRecentFolder(`f${n}`)
  }
  vi.setSystemTime(2000)
  consumeRecentFolder('f0')
  consumeRecentFolder('f30') // removes folder "f1", which was opened longest ago
  const folders = [
    changed('f0', 2000),
    changed('f0', 2001),
    changed('f1', 5),
    changed('f2', 5),
    { fid: 'f2' },
  ]
  expect(filterUnconsumedRecentFolders(folders)).toEqual(['f0', 'f1', 'f2'])
})
