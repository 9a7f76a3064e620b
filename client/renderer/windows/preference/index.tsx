import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { PreferenceWindow } from './preference-window.tsx'
import { dispatch } from './store.ts'

// The control kit comes with the folder picker alone: without it the window is there in a moment.
startPage()
// Never shown as if all were off: a click would store what nobody has chosen.
await Promise.all([dispatch.preference.follow(), dispatch.user.follow(), dispatch.updater.follow()])
createRoot(document.getElementById('root')!).render(<PreferenceWindow />)
