import { clsx } from 'clsx'
import { appQuenta } from '#shared/tracking/index.ts'
import { SiteIcon } from '../../controls/sites/site-icon.tsx'
import { WindowsHeaderToolbar } from '../../controls/window-buttons/windows-header-toolbar.tsx'
import { bridge } from '../../foundation/bridge.ts'
import closePicture from './pictures/close-tab.svg'
import type { TabState } from './site-tab.ts'
import { dispatch } from './store.ts'
import { getTabTitle } from './tab-title.ts'

const PAGE = { page: 'page_pc_web', page_h5: 'page_pc_web' }

interface TabStripProps {
  readonly tabs: readonly TabState[]
  readonly selected: number
}

export function TabStrip({ tabs, selected }: TabStripProps) {
  const report = (name: string) =>
    appQuenta.click(name, { c: 'top', d: 'webview_label', ...PAGE, label_count: tabs.length })
  return (
    <header className="tab-strip">
      <div className="tab-list" role="tablist">
        {tabs.map(tab => (
          <div key={tab.id} className={clsx('browser-tab', tab.id === selected && 'selected')}>
            <button
              type="button"
              role="tab"
              aria-selected={tab.id === selected}
              className="browser-tab-page"
              title={getTabTitle(tab.url, tab.title)}
              onClick={() => {
                if (tab.id === selected) return
                report('webview_label_switch')
                dispatch.browser.select(tab.id)
              }}
            >
              {tab.status === 'loading' ? <span className="tab-spinner" /> : <SiteIcon url={tab.icon} />}
              <span className="browser-tab-title">{getTabTitle(tab.url, tab.title)}</span>
            </button>
            <button
              type="button"
              className="browser-tab-close"
              aria-label="关闭标签页"
              onClick={() => {
                report('webview_label_close')
                dispatch.browser.close(tab.id)
              }}
            >
              <img src={closePicture} width={16} height={16} alt="" />
            </button>
          </div>
        ))}
      </div>
      <WindowsHeaderToolbar onClose={() => void bridge.invoke('private:close')} />
    </header>
  )
}
