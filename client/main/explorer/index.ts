import { AppSource } from '#shared/enumeration.ts'
import { type BrowseRequest, isForSaving, isWebPage, type KeptTabs } from '#shared/explorer.ts'
import type { Capability } from '../capability.ts'
import type { Main } from '../main.ts'
import { openNamedWindow } from '../windows/named-windows.ts'
import { PageUrlMap } from '../windows/page-table.ts'

const NOTHING: KeptTabs = { tabs: [], selected: 0 }

/** The in-app browser. Its window's page does the browsing. */
export const explorer = (main: Main) => {
  const { windowManager } = main
  let kept = NOTHING
  /** The page has asked for its tabs, and hears of each further one. */
  let isListening = false
  let opening: Promise<void> | undefined

  async function openWindowExplorer(request: BrowseRequest): Promise<void> {
    const { url } = request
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
    // A second page may be wanted before the window is there.
    opening ??= open().finally(() => {
      opening = undefined
    })
    return opening
  }

  async function open(): Promise<void> {
    const options = { title: '全网搜索', width: 1280, height: 768, minWidth: 1080, minHeight: 600 }
    const free = { resizable: true, maximizable: true, minimizable: true }
    const { win } = await windowManager.createSubWindow(PageUrlMap.explorer, undefined, {
      ...options,
      ...free,
    })
    win.once('closed', () => {
      kept = NOTHING
      isListening = false
    })
  }

  return {
    name: 'explorer',
    windows: { explorer: openWindowExplorer },
    handlers: {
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
