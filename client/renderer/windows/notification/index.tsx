import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { NotificationWindow } from './notification-window.tsx'

// This page uses neither Ant Design nor the store with the client's state, so that desktop notifications open faster.
startPage()
createRoot(document.getElementById('root')!).render(<NotificationWindow />)
