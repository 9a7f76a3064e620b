import { createRoot } from 'react-dom/client'
import { logPageView } from '#shared/tracking/index.ts'
import { refuseOtherDrops } from '../../controls/drop/dropped-files.ts'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { FloatingBall } from './floating-ball.tsx'

startPage()
logPageView('NOTICE_BALL')
refuseOtherDrops()
createRoot(document.getElementById('root')!).render(<FloatingBall />)
