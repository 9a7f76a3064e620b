import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { NotificationWindow } from './notification-window.tsx'

// Does without Ant Design and the store, so that the notice opens faster.
startPage()
createRoot(document.getElementById('root')!).render(<NotificationWindow />)
