import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { NotificationWindow } from './notification-window.tsx'

// Without the control kit and the store it is there in a moment, and it lives for seconds.
startPage()
createRoot(document.getElementById('root')!).render(<NotificationWindow />)
