import { EListType } from '#shared/navigation/lists.ts'
import { generalSearch, getCategoryFiles, getSortedFileList, searchFiles } from '../../api/files.ts'
import { RecycleApi } from '../../api/recycle-bin.ts'
import type { ListKey } from './file-model-state.ts'
import { type Loader, pageOf, type Question, readPage } from './list-pages.ts'
import { LIST_PAGE_SIZE } from './list-state.ts'
import { filterUnconsumedRecentFolders, saveRootList } from './list-view-settings.ts'
import { loadRecentSubFiles, loadRecentTab } from './recent-loaders.ts'

const RECENT_FOLDERS = 3

const loadAllFiles: Loader = async (question, page) => {
  const isFirst = page === 1
  const recentFileSize = isFirst ? RECENT_FOLDERS : 0
  const reply = await getSortedFileList({
    parentDirFid: question.fid,
    recentFileSize,
    ...pageOf(question, page),
  })
  const answer = readPage(reply)
  if (!isFirst) return answer
  if (question.fid === '0') saveRootList(reply)
  return { ...answer, recentUpdateFolders: filterUnconsumedRecentFolders(reply.data.recent_file_list) }
}

const loadCategoryFiles: Loader = async (question, page) => {
  const { listType: category, source } = question
  const ask = category === EListType.IMG ? generalSearch : getCategoryFiles
  return readPage(await ask({ category, ...(source?.length && { source }), ...pageOf(question, page) }))
}

const loadSearchFiles: Loader = async (question, page) =>
  readPage(await searchFiles({ searchKey: question.searchKey ?? '', ...pageOf(question, page) }))

const SAVED_FROM_SHARES = { category: '', name_space: 0, labels: 'SAVE_AS_TOP_LAYER' }

const loadMySaveFiles: Loader = async (question, page) =>
  readPage(await getCategoryFiles({ ...SAVED_FROM_SHARES, ...pageOf(question, page) }))

const loadRecycleFiles: Loader = async ({ sort, size }, page) => {
  const { data } = await RecycleApi.fetchList({ _page: page, _size: size, sortArr: sort })
  return readPage({ data, metadata: { _total: data?.total } })
}

/** The function that loads each list. */
export const loaders: Readonly<Record<ListKey, Loader>> = {
  all: loadAllFiles,
  recent: loadRecentTab,
  recent_sublist: loadRecentSubFiles,
  video: loadCategoryFiles,
  doc: loadCategoryFiles,
  music: loadCategoryFiles,
  bt: loadCategoryFiles,
  img: loadCategoryFiles,
  search: loadSearchFiles,
  save: loadMySaveFiles,
  recycle: loadRecycleFiles,
}

const RECYCLE_PAGE_SIZE = 50

export const pageSizeOf = (listType: ListKey) =>
  listType === EListType.RECYCLE ? RECYCLE_PAGE_SIZE : LIST_PAGE_SIZE

/** Returns the folder, the search text or the filter that decides which files a list contains. */
export function placeOf({
  listType,
  fid = '0',
  searchKey = '',
  source = [],
  filter = '',
}: Omit<Question, 'sort' | 'size'>): string {
  switch (listType) {
    case 'all':
    case 'recent_sublist':
      return fid
    case 'search':
      return searchKey
    case 'recent':
      return filter
    case 'img':
      return source.join(',')
    default:
      return ''
  }
}
