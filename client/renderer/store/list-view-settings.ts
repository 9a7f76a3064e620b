import { EListType } from '#shared/navigation/lists.ts'
import { getQueryParam } from '#shared/url.ts'
import type { DriveFile } from '../api/drive-file.ts'
import type { FolderReply } from '../api/files.ts'
import { getPageName, getUid } from '../foundation/identity.ts'
import { EStorageKey, getStorage, setStorage, writeJsonStorage } from '../foundation/local-storage.ts'
import { getHashPath, parseListPath } from './list-route.ts'

/** How many entries a page of a drive list holds. */
export const LIST_PAGE_SIZE = 100

export const EViewMode = { LIST: 'list', THUMBNAIL: 'view', COLUMN: 'col' } as const
export type EViewMode = (typeof EViewMode)[keyof typeof EViewMode]

/** Why a page did not come. */
export interface LoadError {
  /** Which page; 1 is the list itself. */
  readonly page: number
  readonly code?: string | number
  /** For the user. */
  readonly tips: string
}

/** One list. Its rows belong to `place`, whatever the address says by now. */
export interface ListState {
  readonly list: readonly DriveFile[]
  /** The folder's id, the search text, or the tab of sources; empty where the list type says it all. */
  readonly place: string
  readonly selectedRowKeys: readonly string[]
  /** Rows that show what they are made of. */
  readonly openRowKeys?: readonly string[]
  /** The entry whose name is being edited. */
  readonly editingRowKey: string
  /** Whole pages that are here; `loadNextPage` goes on from it. */
  readonly page: number
  readonly size: number
  /** "updated_at:desc" …, most significant first. */
  readonly sort: readonly string[]
  /** Of the whole list, as the service counts. */
  readonly total: number
  readonly hasMore: boolean
  /** The first page is on its way. */
  readonly loading: boolean
  /** The same, and the user asked for it: a large sign is due. */
  readonly bigLoading?: boolean
  /** A further page is on its way. */
  readonly loadingMore?: boolean
  /** The last load failed; gone when the next one begins. */
  readonly error?: LoadError
  /** A first page has come: from now on "nothing here" is true. */
  readonly firstFetched?: boolean
  /** Number of the load that may change the list; the answers of all others are too late. */
  readonly request: number
  readonly tagsMenu: readonly { readonly name: string; readonly key: string }[]
  /** Folders here that have changed since they were last opened. */
  readonly recentUpdateFolders?: readonly string[]
  /** A new folder was asked for while a name was being edited. */
  readonly isAwaitCreateFolder?: boolean
}

const EMPTY_LIST: ListState = {
  list: [],
  place: '',
  selectedRowKeys: [],
  editingRowKey: '',
  page: 1,
  size: LIST_PAGE_SIZE,
  sort: [],
  total: 0,
  hasMore: true,
  loading: true,
  request: 0,
  tagsMenu: [],
}

export function createListState(...parts: readonly Partial<ListState>[]): ListState {
  return Object.assign({}, EMPTY_LIST, ...parts)
}

function readSetting(key: string): any {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

/** The user of this window: the account record can still be that of the one before. */
function userKey(name: string): string {
  try {
    return `${getQueryParam('uid') || getUid()}_${name}`
  } catch {
    return name
  }
}

const VIEW_MODE = 'list:viewmode'
const ROOT_LIST = 'list:all_root'

export function readViewMode(): EViewMode {
  const viewMode = readSetting(userKey(VIEW_MODE))?.viewMode
  return Object.values(EViewMode).includes(viewMode) ? viewMode : EViewMode.LIST
}

export function saveViewMode(viewMode: EViewMode): void {
  writeJsonStorage(userKey(VIEW_MODE), { viewMode })
}

const SORT_ALL = '_pc_sort_all'
const SORT_NORMAL = '_pc_sort_normal'
const SORT_RECENT_SUB = '__pc_sort_recent_sub'
const NEWEST_FIRST = 'updated_at:desc'
const IMAGE_SORT = 'l_created_at:desc'

/** What the user last chose, in this list or one like it. */
export function getStoredSort(listType: string): string {
  if (listType === EListType.IMG) return IMAGE_SORT
  if (listType === EListType.SAVE) return NEWEST_FIRST
  const keys: Readonly<Record<string, string>> = {
    [EListType.RECENT_SUBTYPE]: SORT_RECENT_SUB,
    [EListType.ALL]: SORT_ALL,
  }
  const sort = readSetting(keys[listType] ?? SORT_NORMAL)
  return typeof sort === 'string' && /^\w+:(asc|desc)$/.test(sort) ? sort : NEWEST_FIRST
}

const OWN_SORT: readonly string[] = [
  EListType.RECENT,
  EListType.MYSHARE,
  EListType.SAVE,
  EListType.IMG,
  EListType.RECYCLE,
]

/** A choice holds for the other lists too, as far as they know the field. */
export function saveSortChoice(listType: string, sort: string): void {
  if (OWN_SORT.includes(listType)) return
  writeJsonStorage(SORT_NORMAL, sort.includes('category') ? NEWEST_FIRST : sort)
  writeJsonStorage(SORT_RECENT_SUB, /file_name|updated_at/.test(sort) ? sort : NEWEST_FIRST)
  writeJsonStorage(SORT_ALL, sort)
}

/** The sort that is asked for when the user chose this one. */
export function toListSort(sort: string): string[] {
  if (sort.includes('category')) return [sort, `updated_at:${sort.split(':')[1]}`]
  if (sort.includes('size')) return ['file_type:asc', sort]
  return [sort]
}

interface RootListCache {
  readonly result: FolderReply
  readonly pageSize: number
}

export function saveRootList(result: FolderReply): void {
  writeJsonStorage(userKey(ROOT_LIST), { result, pageSize: LIST_PAGE_SIZE } satisfies RootListCache)
}

export const initialListType = (): string => parseListPath(getHashPath()).type || EListType.ALL

/** A window that opens on the root folder shows it as it last was, until the service has answered. */
export function createAllListState(): ListState {
  const sort = toListSort(getStoredSort(EListType.ALL))
  return createListState({ sort }, opensOnRoot() ? readRootList() : {})
}

function opensOnRoot(): boolean {
  const path = getHashPath()
  // Without a route the main window goes to the root folder.
  if (path.replace('/', '') === '') return getPageName() === 'main'
  const { type, fid } = parseListPath(path)
  return type === EListType.ALL && fid === '0'
}

function readRootList(): Partial<ListState> {
  const cache: RootListCache | null = readSetting(userKey(ROOT_LIST))
  if (!cache) return {}
  try {
    const { data, metadata } = cache.result
    const total = metadata._total ?? data.list.length
    return {
      place: '0',
      list: data.list.filter(file => typeof file.fid === 'string'),
      total,
      hasMore: (metadata._page ?? 1) < Math.ceil(total / cache.pageSize),
      loading: false,
      recentUpdateFolders: filterUnconsumedRecentFolders(data.recent_file_list),
    }
  } catch (error) {
    console.warn('[firstScreenCache][error]: ', error)
    return {}
  }
}

const CONSUMED_LIMIT = 30
type ConsumedFolders = Record<string, number>

const readConsumed = (): ConsumedFolders => {
  try {
    const consumed = getStorage<ConsumedFolders>(EStorageKey.RECENT_CONSUMED, true)
    return typeof consumed === 'object' && consumed !== null ? consumed : {}
  } catch {
    return {}
  }
}

/** The ids of those that have changed since the user last opened them. */
export function filterUnconsumedRecentFolders(folders: readonly DriveFile[] = []): string[] {
  const consumed = readConsumed()
  const isNews = ({ fid, event_extra }: DriveFile) =>
    !(consumed[fid]! >= (event_extra?.recent_created_at ?? Number.POSITIVE_INFINITY))
  return folders.filter(isNews).map(({ fid }) => fid)
}

export function consumeRecentFolder(fid: string): void {
  const consumed = readConsumed()
  const known = Object.keys(consumed)
  if (!(fid in consumed) && known.length >= CONSUMED_LIMIT) {
    delete consumed[known.reduce((oldest, next) => (consumed[next]! < consumed[oldest]! ? next : oldest))]
  }
  setStorage(EStorageKey.RECENT_CONSUMED, { ...consumed, [fid]: Date.now() }, true)
}
