import { GONE_CODES } from '#shared/enumeration.ts'
import { isAnswer } from '#shared/request/index.ts'
import { sleep } from '#shared/sleep.ts'
import type { DriveFile } from '../../api/drive-file.ts'
import { getSortedFileList } from '../../api/files.ts'
import type { FileModelContext } from './file-model.ts'
import { loaders } from './file-model-loaders.ts'
import { isListKey } from './file-model-state.ts'
import type { Page, Question } from './list-pages.ts'
import type { ListState } from './list-state.ts'

/**
 * `fid` says what the list shows. It is the id of a folder, the text that the user searches for, or the name of a
 * filter.
 */
interface ShownList {
  readonly listType: string
  readonly fid: string
}

export type ListRefresh = {
  /**
   * Updates the list while the user works with it. The selection and the scroll position stay. Never rejects. May be
   * called very often. Resolves when the list is up to date.
   */
  silentRefreshList(list: ShownList): Promise<void>
  /** Refreshes the list at once, for callers that need all rows as they are now. Resolves with false if that fails. */
  settleList(list: ShownList): Promise<boolean>
  /** Refreshes the list of the open folder. With `isPoll`, only if the number of its entries has changed. */
  pollLoadSoures(list: ShownList & { readonly isPoll: boolean }): Promise<void>
}

const REST_MS = 2000
const SHORT_REST_MS = 500
const PAGES_AT_ONCE = 4
/**
 * A refresh gives up after this many requests in a row without an answer. The number is high, since nothing else would
 * start the next refresh.
 */
const MOST_LOST = 10
/** After this many tries, `settleList` gives up. Otherwise it would never end while other devices change the list. */
const MOST_LOOKS = 20

type Outcome = 'changed' | 'same' | 'again' | 'lost' | 'failed'

export function createListRefresh(context: FileModelContext): ListRefresh {
  const { store, changes, underWay } = context
  const { file } = store.dispatch
  // The places whose lists must be refreshed. Each place has a refresh of its own. So a newly opened folder needn't
  // wait for the refresh of the previous folder.
  const wanted = new Set<string>()
  const running = new Map<string, Promise<void>>()
  let shown = 0

  const isShown = ({ listType, fid }: ShownList) => {
    const state = store.getState().file
    return state.listType === listType && state[state.listType].place === fid
  }

  /** If somebody has deleted the open folder, shows this in its list. */
  function showWhenGone(list: ShownList, error: any): void {
    const { file: lists } = store.getState()
    const isAlreadyShown = lists[lists.listType].error?.code === error?.code
    if (!GONE_CODES.includes(error?.code) || isAlreadyShown || !isShown(list)) return
    void file.loadTableFiles({ listType: list.listType, isNotShowLoading: true })
  }

  async function run(list: ShownList, place: string): Promise<void> {
    let isSecondLook = false
    let lost = 0
    while (wanted.delete(place)) {
      const outcome = await refresh(list)
      lost = outcome === 'lost' ? lost + 1 : 0
      await sleep(REST_MS)
      // If nothing has changed, look once more. The service may report a change before its own lists contain it.
      const isTooEarly: boolean = outcome === 'same' && !isSecondLook
      isSecondLook = isTooEarly
      if (isTooEarly || outcome === 'again' || (lost > 0 && lost < MOST_LOST)) wanted.add(place)
    }
  }

  async function refresh(target: ShownList): Promise<Outcome> {
    const { listType, fid } = target
    if (!isListKey(listType)) return 'failed'
    await underWay.get(listType)?.done
    if (!isShown(target)) return 'failed'
    const before = store.getState().file[listType]
    const number = context.nextNumber()
    const question = context.questionOf(listType)
    let pages: Page[]
    try {
      pages = await askPages(question, before)
    } catch (error: any) {
      showWhenGone(target, error)
      return isAnswer(error) ? 'failed' : 'lost'
    }
    if (!isShown(target)) return 'failed'
    const state = store.getState().file
    if (state[listType].request !== before.request || underWay.has(listType)) return 'again'
    // A later request was answered first, so ignore this answer.
    if (number < shown) return 'same'
    shown = number

    const all: readonly DriveFile[] = pages.flatMap(({ rows }) => rows)
    const { total, hasMore } = pages.at(-1)!
    const answer = { rows: all, total, recentUpdateFolders: pages[0]!.recentUpdateFolders }
    const { isOutdated, ...news } = changes.overlay({ listType, place: fid }, number, true, answer)
    file.refreshRows({
      listType,
      request: before.request,
      page: pages.length,
      hasMore: hasMore ?? pages.length * question.size < total,
      ...news,
    })
    if (isOutdated || (hasMore === undefined && pages.some(page => page.total !== total))) return 'again'
    return store.getState().file === state ? 'same' : 'changed'
  }

  return {
    async silentRefreshList({ listType, fid }) {
      if (!isShown({ listType, fid })) return
      const place = `${listType}/${fid}`
      wanted.add(place)
      if (!running.has(place)) {
        const round = run({ listType, fid }, place).finally(() => running.delete(place))
        running.set(place, round)
      }
      await running.get(place)
    },

    async settleList(list) {
      for (let looks = 0; looks < MOST_LOOKS; looks++) {
        const outcome = await refresh(list)
        if (outcome === 'changed' || outcome === 'same') return true
        if (outcome === 'failed') return false
        await sleep(SHORT_REST_MS)
      }
      return false
    },

    async pollLoadSoures({ isPoll, listType, fid }) {
      if (!isListKey(listType) || !isShown({ listType, fid })) return
      const { total: known, error: failure } = store.getState().file[listType]
      file.changeRefreshing(true)
      try {
        const ask = () => getSortedFileList({ parentDirFid: fid, size: 1, needTotalNum: 1 })
        // A list that shows an error needs a refresh even if the number of entries is the same. Otherwise the error
        // would stay on the screen.
        if (!isPoll || (await ask()).metadata._total !== known || failure) {
          void file.silentRefreshList({ listType, fid })
        }
      } catch (error) {
        console.log('[pollLoadSoures][err]:', error)
        showWhenGone({ listType, fid }, error)
      } finally {
        file.changeRefreshing(false)
      }
    },
  }
}

/** Requests as many rows as the list shows. */
async function askPages(question: Question, shown: ListState): Promise<Page[]> {
  const ask = (page: number, before: readonly DriveFile[] = []) =>
    loaders[question.listType](question, page, before)
  const first = await ask(1)
  const pages = [first]
  if (first.hasMore !== undefined) {
    let { rows } = first
    while (pages.at(-1)!.hasMore && rows.length < shown.list.length) {
      const next = await ask(pages.length + 1, rows)
      pages.push(next)
      rows = [...rows, ...next.rows]
    }
    return pages
  }
  // New entries can come before the selected rows. Load enough pages to keep the selected rows in the list.
  const isHeld = shown.selectedRowKeys.length > 0 || shown.editingRowKey !== ''
  const wanted = shown.list.length + (isHeld ? Math.max(0, first.total - shown.total) : 0)
  const last = Math.ceil(Math.min(wanted, first.total) / question.size)
  while (pages.length < last) {
    const count = Math.min(PAGES_AT_ONCE, last - pages.length)
    pages.push(...(await Promise.all(Array.from({ length: count }, (_, n) => ask(pages.length + 1 + n)))))
  }
  return pages
}
