import { createRoot } from 'react-dom/client'
import { perfMark } from '#shared/tracking/index.ts'
import { startPage } from '../foundation/start-page.ts'
import { KitProvider } from '../look/kit.tsx'
import { LoginWindow } from './login-window.tsx'

startPage()
perfMark.mark('win/willRender')
createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <LoginWindow />
  </KitProvider>,
)
