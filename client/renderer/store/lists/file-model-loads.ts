import { GONE_CODES } from '#shared/enumeration.ts'
import { envConfig } from '#shared/env-config.ts'
import { EListType } from '#shared/navigation/lists.ts'
import { UNKNOWN_REASON } from '#shared/request/index.ts'
import type { FileModelContext, Load } from './file-model.ts'
import { loaders, pageSizeOf, placeOf } from './file-model-loaders.ts'
import { reportLoadFileFail, reportLoadFileSucc, reportLoadStart, trackSearch } from './file-model-reports.ts'
import { isFolderList, isListKey, type ListKey } from './file-model-state.ts'
import type { Page, Question } from './list-pages.ts'
import { getHashQuery, getRecentSubRequest } from './list-route.ts'
import { getStoredSort, toListSort } from './list-view-settings.ts'

interface LoadRequest extends Partial<Omit<Question, 'listType' | 'size'>> {
  /** The list to load. By default, the list on screen is loaded again with its present order and filter. */
  readonly listType?: string
  /** Whether to show a large sign that the list is loading. */
  readonly bigLoading?: boolean
  /** If true, nothing shows that the list is loading. */
  readonly isNotShowLoading?: boolean
}

export type ListLoads = {
  /** Switches to another list, whose path is `url`. The new list is empty until it has been loaded. */
  resetListFile(request: { readonly listType: string; readonly url?: string }): void
  /**
   * Loads the first page. Resolves to false if the list doesn't show that page, because the loading has failed or
   * something else was requested meanwhile.
   */
  loadTableFiles(request?: LoadRequest): Promise<boolean>
  /** Loads the next page of the list on screen. Calls made while a page is loading wait for that page. */
  loadNextPage(): Promise<boolean>
}

interface Ask {
  readonly question: Question
  readonly page: number
  readonly isFirst: boolean
  readonly request: number
  readonly answer: Promise<Page>
}

const isSame = (one: Question, other: Question) => JSON.stringify(one) === JSON.stringify(other)

export function createListLoads(context: FileModelContext): ListLoads {
  const { store, nextNumber, changes, answered, underWay } = context
  const { file } = store.dispatch
  const listOf = (listType: ListKey) => store.getState().file[listType]

  function load(
    question: Question,
    page: number,
    isFirst: boolean,
    signs: LoadRequest = {},
  ): Promise<boolean> {
    const { listType, sort, size } = question
    const request = nextNumber()
    const { bigLoading = false, isNotShowLoading = false } = signs
    const loading = isFirst && !isNotShowLoading
    file.startLoad({ listType, request, place: placeOf(question), sort, size, isFirst, loading, bigLoading })
    const { promise: answer, resolve, reject } = Promise.withResolvers<Page>()
    const before = isFirst ? [] : listOf(listType).list
    let open = 0
    const entry: Load = {
      isFirst,
      request,
      question,
      ask() {
        open++
        loaders[listType](question, page, before).then(resolve, error => --open === 0 && reject(error))
      },
      done: receive({ question, page, isFirst, request, answer }).finally(() => {
        if (underWay.get(listType) === entry) underWay.delete(listType)
      }),
    }
    underWay.set(listType, entry)
    entry.ask()
    return entry.done
  }

  async function receive({ question, page, isFirst, request, answer: awaited }: Ask): Promise<boolean> {
    const { listType, sort, size } = question
    const place = placeOf(question)
    const isWanted = () => listOf(listType).request === request
    const reportSearch = listType === EListType.SEARCH ? trackSearch() : undefined
    reportLoadStart(question)
    try {
      const answer = await awaited
      reportSearch?.({ rows: answer.rows.length })
      if (!isWanted()) return false
      const { total: known, list: before } = listOf(listType)
      const overlaid = changes.overlay({ listType, place }, request, isFirst, answer)
      const { rows, total, recentUpdateFolders, tagsMenu, isOutdated } = overlaid
      const isByTime = answer.hasMore !== undefined
      const hasMore = answer.hasMore ?? (page * size < answer.total && answer.rows.length > 0)
      file.takePage({ listType, request, page, rows, total, hasMore, recentUpdateFolders, tagsMenu })
      if (isFirst) answered.set(listType, question)
      const hasRepeated = listOf(listType).list.length < before.length + rows.length
      // Some entries have moved to pages that were loaded before, so load these pages again.
      if (isOutdated || (!isFirst && !isByTime && (total !== known || hasRepeated)))
        void file.silentRefreshList({ listType, fid: place })
    } catch (error: any) {
      reportSearch?.({ error })
      if (!isWanted()) return false
      const before = answered.get(listType)
      const { code, tips } = error
      const isGone = GONE_CODES.includes(code)
      file.failLoad({
        listType,
        request,
        error: {
          page: isFirst || isGone ? 1 : Math.max(page, 2),
          code,
          tips: tips && tips !== UNKNOWN_REASON ? tips : '文件加载失败，请重试！',
        },
        sort: before && placeOf(before) === place ? before.sort : sort,
        isGone,
      })
      reportLoadFileFail(error)
      return false
    }
    afterPage(listType)
    return true
  }

  function afterPage(listType: ListKey): void {
    const { list } = listOf(listType)
    reportLoadFileSucc(list.length)
    if (listType === EListType.ALL && envConfig.enableGuideTips) void store.dispatch.tips.updateTips(list)
  }

  function startSort(listType: ListKey, url: string | undefined): readonly string[] {
    const before = store.getState().file
    const stored = getStoredSort(listType)
    if (listType === EListType.IMG) return ['file_type:asc', stored]
    if (listType === EListType.RECYCLE) return ['move_recycle_at:desc']
    const isRecord =
      listType === EListType.RECENT_SUBTYPE && getRecentSubRequest(url).subRequestType === 'record'
    return isRecord ? before[before.listType].sort : toListSort(stored)
  }

  return {
    resetListFile({ listType, url }) {
      if (!isListKey(listType) || listType === store.getState().file.listType) return
      answered.delete(listType)
      file.showList({ listType, sort: startSort(listType, url) })
    },

    async loadTableFiles(request = {}) {
      const { listType = store.getState().file.listType } = request
      if (!isListKey(listType)) throw new Error(`There is no list of the type "${listType}"`)
      const list = listOf(listType)
      const question: Question = {
        listType,
        sort: request.sort ?? list.sort,
        size: pageSizeOf(listType),
        ...(isFolderList(listType) && { fid: request.fid || list.place || '0' }),
        ...(listType === EListType.SEARCH && {
          searchKey: request.searchKey ?? getHashQuery().get('key') ?? '',
        }),
        ...(listType === EListType.RECENT && { filter: request.filter ?? list.place }),
        source: request.source ?? answered.get(listType)?.source,
      }
      // The list shows its old rows at once, so no loading sign is needed.
      const isKept = list.request === 0 && list.list.length > 0
      const running = underWay.get(listType)
      if (running?.isFirst && running.request === list.request && isSame(running.question, question)) {
        // The same list is already loading. Request it again, and show the answer that arrives first. This answer may
        // be old, so refresh the list afterwards.
        running.ask()
        const isShown = await running.done
        void file.silentRefreshList({ listType, fid: placeOf(question) })
        return isShown
      }
      return load(question, 1, true, { ...request, isNotShowLoading: request.isNotShowLoading || isKept })
    },

    async loadNextPage() {
      const { listType } = store.getState().file
      for (let running = underWay.get(listType); running; running = underWay.get(listType)) {
        // If the next page is already loading, wait only for that page. Otherwise wait until the present load has
        // ended, and then request the next page.
        if (!running.isFirst && listOf(listType).loadingMore) return running.done
        await running.done
      }
      const list = listOf(listType)
      if (store.getState().file.listType !== listType || list.loading || !list.hasMore) return false
      if (list.error?.page === 1 && list.list.length === 0) return file.loadTableFiles()
      return load(context.questionOf(listType), list.page + 1, false)
    },
  }
}
