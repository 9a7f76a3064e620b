import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { BrowserWindow } from './browser-window.tsx'
import { dispatch } from './store.ts'

startPage()
createRoot(document.getElementById('root')!).render(<BrowserWindow />)
dispatch.browser.init().catch(error => console.error('[browser]', error))
