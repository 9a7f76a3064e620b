import { createRoot } from 'react-dom/client'
import { perfMark } from '#shared/tracking/index.ts'
import { bridge } from '../../foundation/bridge.ts'
import {
  reportColdBootPerf,
  reportServerWorkerError,
  reportServerWorkerPerf,
} from '../../foundation/monitoring/tracking-reports.ts'
import { startPage } from '../../foundation/start-page.ts'
// This page doesn't use Ant Design, which would delay the QR code by half a second.
import '../../look/base.ts'
import { LoginWindow } from './login-window.tsx'

const PAGE = '登录页'

startPage()
reportColdBootPerf('login', '登录页冷启动')
reportServerWorkerPerf(PAGE, true)
bridge.on('server-worker:error', reportServerWorkerError)
bridge.on('server-worker:reportPerf', () => reportServerWorkerPerf(PAGE, false))
perfMark.mark('win/willRender')
createRoot(document.getElementById('root')!).render(<LoginWindow />)
