import { AppSource } from '#shared/enumeration.ts'
import { type BrowseRequest, isForSaving, isWebPage, type KeptTabs } from '#shared/explorer.ts'
import { isDoubled } from '#shared/lock.ts'
import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { openNamedWindow } from '../windows/named-windows.ts'
import { PageUrlMap } from '../windows/page-table.ts'
import { createUserRecords } from './user-records.ts'

const NOTHING: KeptTabs = { tabs: [], selected: 0 }

interface Size {
  readonly width: number
  readonly height: number
}

/** Opens the window of the in-app browser, and remembers its tabs in case the page in the window is reloaded. */
export const explorer = (main: Main) => {
  const { shell, windowManager } = main
  const records = createUserRecords(main)
  let kept = NOTHING
  /** True after the page has asked for its tabs. From then on, each new tab is sent to the page. */
  let isListening = false
  let opening: Promise<void> | undefined

  async function openWindowExplorer(request: BrowseRequest): Promise<void> {
    const { url } = request
    if (isDoubled(`explorer ${url}`)) return
    if (isForSaving(url)) {
      const data = { url, source: AppSource.INSIDE_BROWSER_LINK }
      return openNamedWindow(main, { name: 'parse_resource', data })
    }
    if (!isWebPage(url)) throw new TypeError('The in-app browser shows web pages only')
    const window = windowManager.getChildBrowserWindow(PageUrlMap.explorer)
    if (window && isListening) {
      window.send('explorer:open', request)
      if (window.isMinimized()) await window.restore()
      return window.show()
    }
    kept = { tabs: [...kept.tabs, request], selected: kept.tabs.length }
    // If the window is already being opened, a second request must not open another window.
    opening ??= open().finally(() => {
      opening = undefined
    })
    return opening
  }

  async function open(): Promise<void> {
    const { workArea } = await shell.windows.displayAt({ x: 0, y: 0 })
    // The user must be able to make the window as narrow as half of the screen.
    const least = { minWidth: Math.min(1080, Math.floor(workArea.width / 2)), minHeight: 480 }
    const options = { title: '全网搜索', width: 1280, height: 768, ...least }
    const free = { resizable: true, maximizable: true, minimizable: true, shaped: true }
    const { win } = await windowManager.createSubWindow(PageUrlMap.explorer, undefined, {
      ...options,
      ...free,
    })
    win.once('closed', () => {
      kept = NOTHING
      isListening = false
    })
  }

  /** Opens a small window in front of the window that the user works in. */
  async function openSmall(page: 'bookmark-guide' | 'parse-resource-award', size: Size, initData?: unknown) {
    const parent = shell.windows.focused()
    const options = { ...size, shaped: true, ...(parent && { parent }) }
    await windowManager.createSubWindow(PageUrlMap[page], undefined, options, { initData })
  }

  return {
    name: 'explorer',
    windows: {
      explorer: openWindowExplorer,
      bookmark_guide: () => openSmall('bookmark-guide', { width: 460, height: 344 }),
      async parse_resource_award(initData) {
        if (windowManager.getChildBrowserWindow(PageUrlMap['parse-resource-award'])) return
        await openSmall('parse-resource-award', { width: 560, height: 330 }, initData)
      },
    },
    quit: records.flush,
    handlers: {
      ...records.handlers,
      'explorer.openWindow': openWindowExplorer,
      'explorer.getData'() {
        isListening = true
        return kept
      },
      'explorer.keepData'(tabs) {
        kept = tabs
      },
    },
  } satisfies Capability
}
