import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { startPage } from '../../../client/renderer/foundation/start-page.ts'
import { toast } from '../../../client/renderer/foundation/toast.ts'
import { KitProvider } from '../../../client/renderer/look/kit.tsx'
import { CashierPanel } from '../../../client/renderer/windows/main-window/cashier/cashier-panel.tsx'
import { dispatchPageOpen } from '../../../client/renderer/windows/main-window/cashier/page-events.ts'

/**
 * A page that shows only the payment dialog, in which users buy memberships. The payment dialog gets the user's name
 * only after it has started, and must then show it.
 */
function Host() {
  const [userInfo, setUserInfo] = useState({})
  return (
    <>
      <CashierPanel
        userInfo={userInfo}
        tabTypes={['SUPER_VIP', 'FAST_SVIP']}
        fastScene="main"
        toastHandler={({ type, message }) => toast[type](message)}
        onBizInit={() => setUserInfo({ nickname: '收银台' })}
      />
      <button type="button" onClick={() => dispatchPageOpen({ entry: 'homepage', tabOrder: ['FAST_SVIP'] })}>
        open
      </button>
    </>
  )
}

startPage({ reports: false })
createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <Host />
  </KitProvider>,
)
