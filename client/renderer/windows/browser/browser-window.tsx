import { PlainToasts } from '../../look/plain-toasts.tsx'
import { WindowFrame } from '../../look/window-frame.tsx'
import './browser-window.css'
import { SiteView } from './site-view.tsx'
import { useSelector } from './store.ts'
import { TabStrip } from './tab-strip.tsx'
import { ToolRow } from './tool-row.tsx'

/** Tabs, the tools of the one that is shown, and all sites one behind the other. */
export function BrowserWindow() {
  const { tabs, selected } = useSelector(state => state.browser)
  return (
    <WindowFrame className="browser-window">
      <TabStrip tabs={tabs} selected={selected} />
      <ToolRow tab={tabs.find(tab => tab.id === selected)} />
      <main className="browser-sites">
        {tabs.map(tab => (
          <SiteView key={tab.id} tab={tab} isShown={tab.id === selected} />
        ))}
      </main>
      <PlainToasts />
    </WindowFrame>
  )
}
