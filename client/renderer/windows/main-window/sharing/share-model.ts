import type { EShareExpiry } from '#shared/enumeration.ts'
import { BizError } from '#shared/errors/biz-error.ts'
import { spelledName } from '#shared/formats/texts.ts'
import { getExpiryText } from '#shared/formats/times.ts'
import { isAnswer } from '#shared/request/index.ts'
import type { DriveFile } from '../../../api/drive-file.ts'
import type { PageMetadata } from '../../../api/files.ts'
import { ALL, type Choice, isChosen, NONE } from '../../../controls/choice.ts'
import { keepText } from '../../../foundation/keep-text.ts'
import { modalBus } from '../../../foundation/modal-bus.ts'
import { defineModel, type Store } from '../../../store/model.ts'
import { showLinkNotice } from './link-notice.ts'
import { filesOf, isComplete, type Pages } from './open/pages.ts'
import {
  type DetailRequest,
  forgetShareTokens,
  getShareTaskDetail,
  normalizeSharer,
  SHARE_PAGE_SIZE,
  type ShareDetail,
  type ShareTask,
} from './share-calls.ts'
import { type ParsedShareLink, parseShareLink, readClipboardText } from './share-link.ts'

export interface ShareCrumb {
  readonly fid: string
  readonly text: string
}

interface ShareState {
  readonly pwdid: string
  readonly passcode: string
  readonly author: ShareDetail['author']
  readonly expireText: string
  /** The keys of the link beside its passcode. */
  readonly extraSourceParams: Readonly<Record<string, string>>
  /** The open share, with the page on screen. */
  readonly detailInfo?: {
    readonly share: ShareTask
    readonly list: readonly DriveFile[]
    readonly metadata: PageMetadata
  }
  /** From the top of the share down to the folder on screen. */
  readonly breadPaths: readonly ShareCrumb[]
  /** What has been loaded of that folder. */
  readonly pages: Pages
  readonly choice: Choice
  readonly isLoading: boolean
  /** 1: links without a passcode can be found by everybody. */
  readonly isPublicSearch: number
}

const initial: ShareState = {
  pwdid: '',
  passcode: '',
  author: normalizeSharer(),
  expireText: '',
  extraSourceParams: {},
  breadPaths: [],
  pages: new Map(),
  choice: NONE,
  isLoading: false,
  isPublicSearch: 0,
}

/** The dialog of a share that somebody else has sent. */
export const SHARE_LIST = 'share_list'
const SEEN_KEY = 'clipboard:share-page-key'
const SORT = 'file_type:asc,file_name:asc'
const ROOT_CRUMB: ShareCrumb = { fid: '0', text: '全部文件' }
/** More at once only wait for one another. */
const PAGES_AT_ONCE = 10
/** Where somebody changes a folder all the time. */
const MOST_LOOKS = 5
/** The `code` of a choice of all that could not be had. */
export const UNSETTLED = 'share_unsettled'

/** Copied texts can be secrets, so only the mark of one with a link is kept. What one user has seen is new to the next. */
async function markOf(text: string, uid: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(`${uid} ${text}`))
  return new Uint8Array(digest).toHex()
}

const positive = (text: string | undefined, most: number) => {
  const number = Number(text)
  return Number.isInteger(number) && number > 0 && number <= most ? number : undefined
}

/** "f1-旅行,f2-2024": the folders down to the one to open. */
const crumbsOf = (dirList = ''): ShareCrumb[] =>
  dirList
    .split(',')
    .filter(Boolean)
    .map(item => {
      const dash = item.indexOf('-')
      return dash < 0 ? { fid: item, text: '' } : { fid: item.slice(0, dash), text: item.slice(dash + 1) }
    })

/** The shares of others, from a copied link on. */
export const shareModel = defineModel({
  state: initial,
  reducers: {
    update: (state, part: Partial<ShareState>): ShareState => ({ ...state, ...part }),
    choose: (state, choice: Choice): ShareState => ({ ...state, choice }),
    reset: () => initial,
  },
  effects: (store: Store<'share' | 'user' | 'modal'>) => {
    const { share, modal } = store.dispatch
    const state = () => store.getState().share
    let seen = ''
    /** What the service is being asked about, or didn't answer. */
    let asked = ''
    /** Count the links and the folders asked for. An answer for anything but the last one comes too late. */
    let link = 0
    let view = 0

    function remember(mark: string): void {
      if (mark === seen) return
      seen = mark
      keepText(SEEN_KEY, mark)
    }

    const request = (): DetailRequest => ({
      pwd_id: state().pwdid,
      passcode: state().passcode,
      pdir_fid: state().breadPaths.at(-1)?.fid ?? '0',
      _size: state().detailInfo?.metadata._size ?? SHARE_PAGE_SIZE,
      _sort: SORT,
    })

    /** Puts a folder on screen, or another page of the one that is there. False when something else came first. */
    async function show(breadPaths: readonly ShareCrumb[], _page: number, choice?: Choice): Promise<boolean> {
      const own = ++view
      share.update({ isLoading: true })
      try {
        const pdir_fid = breadPaths.at(-1)?.fid ?? '0'
        const { files, _meta, share: record } = await getShareTaskDetail({ ...request(), pdir_fid, _page })
        if (own !== view) return false
        share.update({
          breadPaths,
          detailInfo: { share: { ...state().detailInfo?.share, ...record }, list: files, metadata: _meta },
          pages: new Map([...(choice ? [] : state().pages), [_meta._page ?? _page, files]]),
          ...(choice && { choice }),
        })
        return true
      } finally {
        if (own === view) share.update({ isLoading: false })
      }
    }

    function open(parsed: ParsedShareLink, detail: ShareDetail): void {
      view++
      const { pwdid = '', passcode = '', query = {} } = parsed
      const { author, files, _meta, share: record } = detail
      const fids = (query['fid_list'] ?? '').split(',').filter(Boolean)
      share.update({
        pwdid,
        passcode,
        author,
        expireText: getExpiryText(record.expired_at ?? 0, record.expired_type as EShareExpiry | undefined),
        extraSourceParams: query,
        detailInfo: { share: record, list: files, metadata: _meta },
        breadPaths: [ROOT_CRUMB, ...crumbsOf(query['dir_list'])],
        pages: new Map([[_meta._page ?? 1, files]]),
        choice: fids.length > 0 ? { isAll: false, marked: new Set(fids) } : ALL,
        isLoading: false,
      })
      // The link may name files that the share no longer has.
      if (fids.length > 0) share.loadChosen().catch(() => {})
    }

    return {
      async restore(): Promise<void> {
        seen = localStorage.getItem(SEEN_KEY) ?? ''
        await share.onClipboardChange({ text: await readClipboardText() })
      },

      cleanup(): void {
        seen = ''
        asked = ''
        link++
        view++
        forgetShareTokens()
        share.reset()
      },

      /** Each text with a link is looked at once, also after a restart. Only an answer of the service counts as a look. */
      async onClipboardChange({ text, notify = true }: { text: string; notify?: boolean }): Promise<void> {
        const { isLogin, uid } = store.getState().user
        if (!isLogin) return
        if (!parseShareLink(text).pwdid) {
          asked = ''
          remember('')
          return
        }
        const mark = await markOf(text, uid)
        if (mark === seen || mark === asked) return
        asked = mark
        const outcome = await share.clipboardChange({ text, notify })
        if (asked !== mark) return
        if (outcome !== 'unanswered') remember(mark)
        asked = ''
      },

      /** Opens the share that a text leads to, unless it is the user's own, or can't be looked into. */
      async clipboardChange({
        text,
        notify = true,
      }: {
        text: string
        notify?: boolean
      }): Promise<'opened' | 'nothing' | 'unanswered'> {
        const parsed = parseShareLink(text)
        const { pwdid, passcode = '', query = {} } = parsed
        if (!pwdid) return 'nothing'
        const own = ++link
        try {
          const detail = await getShareTaskDetail({
            pwd_id: pwdid,
            passcode,
            pdir_fid: crumbsOf(query['dir_list']).at(-1)?.fid ?? '0',
            _sort: SORT,
            _page: positive(query['page'], 100_000) ?? 1,
            _size: positive(query['page_size'], 100) ?? SHARE_PAGE_SIZE,
          })
          if (own !== link || !store.getState().user.isLogin || detail.is_owner !== 0) return 'nothing'
          open(parsed, detail)
          modalBus.emit('open', { name: SHARE_LIST })
          if (notify && !('pop_from' in query)) showLinkNotice(detail, state().expireText, text)
          return 'opened'
        } catch (error) {
          console.error('[getShareToken]error', error)
          // One that can't be read is no answer either.
          return error instanceof BizError && isAnswer(error) ? 'nothing' : 'unanswered'
        }
      },

      /** The user wants to see the share behind a notice now. */
      async reopenModal(text: string): Promise<void> {
        const mark = await markOf(text, store.getState().user.uid)
        if (mark !== seen) await share.onClipboardChange({ text, notify: false })
        const { modals } = store.getState().modal
        const isHidden = modals.some(({ name, visible }) => name === SHARE_LIST && !visible)
        if (isHidden && state().pwdid === parseShareLink(text).pwdid) {
          await modal.openFirst({ name: SHARE_LIST })
        }
      },

      async openFolder({ fid, file_name = '' }: DriveFile): Promise<void> {
        await show([...state().breadPaths, { fid, text: spelledName(file_name) }], 1, ALL)
      },
      async openCrumb(index: number): Promise<void> {
        await show(state().breadPaths.slice(0, index + 1), 1, ALL)
      },
      async turnPage(page: number): Promise<void> {
        await show(state().breadPaths, page)
      },

      /** All that is chosen in the folder on screen, from whichever page. Ids that it doesn't have are dropped. */
      async loadChosen(): Promise<readonly DriveFile[]> {
        const { breadPaths, choice, detailInfo } = state()
        const { _total = 0, _size = SHARE_PAGE_SIZE } = detailInfo?.metadata ?? {}
        const lastPage = Math.ceil(_total / _size)
        let { pages } = state()
        if (!isComplete(choice, pages, lastPage)) {
          pages = choice.isAll
            ? await loadAll(request())
            : new Map([...pages, ...(await loadPages(request(), lastPage, pages))])
        }
        const chosen = filesOf(pages).filter(({ fid }) => isChosen(choice, fid))
        // The user may have gone on meanwhile: what he asked for holds, and what he sees stays.
        if (state().breadPaths === breadPaths) {
          share.update({ pages: choice.isAll ? pages : new Map([...pages, ...state().pages]) })
          if (state().choice === choice && !choice.isAll && chosen.length < choice.marked.size) {
            share.choose({ isAll: false, marked: new Set(chosen.map(({ fid }) => fid)) })
          }
        }
        return chosen
      },
    }
  },
})

/** As the folder is now. Rejects where its owner changes it all the time. */
async function loadAll(about: DetailRequest): Promise<Pages> {
  let before = ''
  for (let look = 0; look < MOST_LOOKS; look++) {
    const { files, _meta } = await getShareTaskDetail({ ...about, _page: 1 })
    const { _total = 0, _size = SHARE_PAGE_SIZE } = _meta
    const totals = [_total]
    const lastPage = () => Math.ceil(Math.max(...totals) / _size)
    let pages: Pages = new Map([[1, files]])
    // New files push others behind what was the last page.
    while (pages.size < lastPage()) {
      pages = new Map([...pages, ...(await loadPages(about, lastPage(), pages, totals))])
    }
    // What its owner deletes or edits meanwhile moves others between the pages: some come twice, and some never.
    const found = filesOf(pages)
    if (found.length >= Math.max(...totals) && Math.min(...totals) === _total) return pages
    const seen = found.map(({ fid }) => fid).join()
    // The service may count more than it lists.
    if (seen === before) return pages
    before = seen
  }
  throw Object.assign(new Error('the shared folder changes all the time'), { code: UNSETTLED })
}

/** `totals` takes how many entries the folder has by each answer. */
async function loadPages(
  about: DetailRequest,
  lastPage: number,
  known: Pages,
  totals: number[] = [],
): Promise<Pages> {
  const missing = Array.from({ length: lastPage }, (_, index) => index + 1).filter(page => !known.has(page))
  const loaded = new Map<number, readonly DriveFile[]>()
  const load = async () => {
    for (let _page = missing.shift(); _page; _page = missing.shift()) {
      const { files, _meta } = await getShareTaskDetail({ ...about, _page })
      loaded.set(_page, files)
      totals.push(_meta._total ?? 0)
    }
  }
  await Promise.all(Array.from({ length: PAGES_AT_ONCE }, load))
  return loaded
}

declare module '../../../store/model.ts' {
  interface Models {
    share: typeof shareModel
  }
}
