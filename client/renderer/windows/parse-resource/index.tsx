import { createRoot } from 'react-dom/client'
import type { ResourceOpenData } from '#shared/link-saving/open-data.ts'
import { shell } from '#shell/page'
import { stopStrayClicks } from '../../controls/stray-clicks.ts'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { ParseWindow } from './parse-window.tsx'
import { dispatch } from './store.ts'

startPage()
stopStrayClicks()
createRoot(document.getElementById('root')!).render(<ParseWindow />)
dispatch.app
  .init(shell.startRecord['initData'] as ResourceOpenData)
  .catch(error => console.error('[parse-resource]', error))
