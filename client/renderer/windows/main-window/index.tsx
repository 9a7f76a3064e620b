import { createRoot } from 'react-dom/client'
import { perfMark } from '#shared/tracking/index.ts'
import { fitPage } from '../../foundation/page-scale.ts'
import { startPage } from '../../foundation/start-page.ts'
import { showFocusToKeys } from '../../look/keyboard-focus.ts'
import { KitProvider } from '../../look/kit.tsx'
import '../../look/window.css'
import { refuseOtherDrops } from '../../controls/drop/dropped-files.ts'
import { stopStrayClicks } from '../../controls/stray-clicks.ts'
import { dispatch, store } from '../../store/index.ts'
import { provideTransferNotices } from '../../store/transfers/transfer-notices.ts'
import { SESSION_ENDED } from '../../store/user/user-session.ts'
import { AppRoot } from './app-root.tsx'
import { followDownloadStatistics } from './behaviours/download-statistics.ts'
import { followDownloadTrial } from './behaviours/download-trial.ts'
import { reportFirstLogin } from './behaviours/first-login.ts'
import { remindInactiveUser } from './behaviours/inactive-user.ts'
import { followTaskbarProgress } from './behaviours/taskbar-progress.ts'
import { installCapabilities } from './install-capabilities.ts'
import { keepLastLook } from './last-look/keep.ts'
import { subscribeMainEvents } from './main-events.ts'
import { showDesktopNotification } from './notices/show-desktop-notification.ts'
import { takeUser } from './take-user.ts'
import { followTransfers } from './transfers/frame-state.ts'

startPage({
  onSessionEnded: () => dispatch.user.logout(SESSION_ENDED),
  getSpeedLimit: () => store.getState().downloadTask.privilege.fastDLQuota.spl,
})
takeUser()
fitPage()
showFocusToKeys()
stopStrayClicks()
installCapabilities()
keepLastLook()
followTransfers()
refuseOtherDrops()
provideTransferNotices(showDesktopNotification)
subscribeMainEvents()
followDownloadTrial()
followDownloadStatistics()
followTaskbarProgress()
reportFirstLogin()
remindInactiveUser()
perfMark.mark('win/willRender')
createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <AppRoot />
  </KitProvider>,
)
