import { useEffect, useState } from 'react'
import { RouterProvider } from 'react-router'
import { isOnline } from '#shared/request/index.ts'
import { appQuenta, logPageView, perfMark } from '#shared/tracking/index.ts'
import { useNetworkReturn } from '../../controls/use-network-return.ts'
import { reportForegroundSwitch } from '../../foundation/monitoring/tracking-reports.ts'
import { WindowFrame } from '../../look/window-frame.tsx'
import { dispatch } from '../../store/index.ts'
import { LoadFailure } from './load-failure.tsx'
import { usePhoneBindingGate } from './phone-binding-gate.ts'
import { createMainRouter } from './routes/main-router.tsx'

let pageViewReported = false

/** The root of the main window. Its effects run after those of all components inside it. */
export function AppRoot() {
  const [offline] = useState(() => !isOnline())
  const [router] = useState(createMainRouter)

  useEffect(() => {
    if (pageViewReported) return
    pageViewReported = true
    logPageView('HOME')
  }, [])

  usePhoneBindingGate()

  useEffect(() => {
    perfMark.mark('win/didRender')
    function onVisibility() {
      if (document.visibilityState !== 'visible') return
      appQuenta.exposure('page_clouddrive_desktop_exposure', { c: 'desktop', d: 'renderer' })
      reportForegroundSwitch()
    }
    document.addEventListener('visibilitychange', onVisibility)
    return () => document.removeEventListener('visibilitychange', onVisibility)
  }, [])

  useNetworkReturn(() => offline && location.reload())

  useEffect(() => {
    dispatch.app.init().catch(error => console.error('[AppRoot]', error))
  }, [])

  return (
    <WindowFrame className="main-window">
      <RouterProvider router={router} useTransitions={false} />
      {offline && <LoadFailure text="页面加载失败，请检查你的网络设置" />}
    </WindowFrame>
  )
}
