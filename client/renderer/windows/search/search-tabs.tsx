import type { SearchType } from '../../foundation/search-history.ts'
import { SITE_TITLES, type SiteList } from './sites/site-pane.tsx'

export const TABS: readonly { readonly type: SearchType; readonly text: string; readonly event: string }[] = [
  { type: 'file', text: '搜索网盘', event: 'within_clouddrive' },
  { type: 'sm', text: '搜索全网', event: 'web' },
]

interface SearchTabsProps {
  readonly type: SearchType
  /** True in the in-app browser. Only the web can be searched there, so there are no tabs. */
  readonly isBrowser: boolean
  readonly onTab: (type: SearchType) => void
  readonly onSites: (name: SiteList) => void
}

/**
 * Shows a tab for searching the drive, a tab for searching the web, and two buttons. One button opens the list of
 * bookmarks, the other the list of visited pages.
 */
export function SearchTabs({ type, isBrowser, onTab, onSites }: SearchTabsProps) {
  return (
    <div className="asso-tabs-nav">
      <div role="tablist">
        {TABS.filter(() => !isBrowser).map(tab => (
          <button
            key={tab.type}
            type="button"
            role="tab"
            aria-selected={tab.type === type}
            className="asso-tabs-tab"
            onClick={() => onTab(tab.type)}
          >
            {tab.text}
          </button>
        ))}
      </div>
      <button type="button" className="asso-btn-text" onClick={() => onSites('bookmark')}>
        {SITE_TITLES.bookmark}
      </button>
      <button type="button" className="asso-btn-text" onClick={() => onSites('history')}>
        历史记录
      </button>
    </div>
  )
}
