import { createRoot } from 'react-dom/client'
import { perfMark } from '#shared/tracking/index.ts'
import { startPage } from '../foundation/start-page.ts'
import { KitProvider } from '../look/kit.tsx'
import '../look/window.css'
import { dispatch } from '../store/index.ts'
import { SESSION_ENDED } from '../store/user-model.ts'
import { AppRoot } from './app-root.tsx'
import { provideToFrame } from './frame-parts.ts'
import { createNewFolder } from './lists/file-actions.ts'
import { takeUser } from './take-user.ts'
import { followTransfers } from './transfers/frame-state.ts'

startPage({ onSessionEnded: () => dispatch.user.logout(SESSION_ENDED) })
takeUser()
followTransfers()
provideToFrame({ addActions: { createFolder: () => void createNewFolder({ source: 'upload_float' }) } })
perfMark.mark('win/willRender')
createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <AppRoot />
  </KitProvider>,
)
