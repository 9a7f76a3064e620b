import { useEffect } from 'react'
import { PlainToasts } from '../../look/plain-toasts.tsx'
import { WindowFrame } from '../../look/window-frame.tsx'
import './browser-window.css'
import { siteTabs } from './browser-model.ts'
import { SiteView } from './site-view.tsx'
import { useSelector } from './store.ts'
import { tabCommand } from './tab-command.ts'
import { TabStrip } from './tab-strip.tsx'
import { ToolRow } from './tool-row.tsx'

/** Tabs, the tools of the one that is shown, and all sites one behind the other. */
export function BrowserWindow() {
  const { tabs, selected } = useSelector(state => state.browser)
  // A site hears them itself, unless something else has the keyboard: a button, the ball, or a page that says what failed.
  useEffect(() => {
    const obey = (event: KeyboardEvent) => {
      const command = tabCommand(event)
      if (command) siteTabs.get(selected)?.obey(command)
    }
    addEventListener('keydown', obey)
    return () => removeEventListener('keydown', obey)
  }, [selected])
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
