import { createRoot } from 'react-dom/client'
import { perfMark } from '#shared/tracking/index.ts'
import { startPage } from '../foundation/start-page.ts'
// The control kit is not needed here, and would keep the code off the screen for half a second.
import '../look/base.ts'
import { LoginWindow } from './login-window.tsx'

startPage()
perfMark.mark('win/willRender')
createRoot(document.getElementById('root')!).render(<LoginWindow />)
