import { createRoot } from 'react-dom/client'
import { appQuenta, getPageTrackConfig } from '#shared/tracking/index.ts'
import { refuseOtherDrops } from '../../controls/drop/dropped-files.ts'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { FloatingList } from './floating-list.tsx'

startPage()
const { page, b } = getPageTrackConfig('NOTICE_BALL')!
appQuenta.baseParam({ page, page_h5: page, b })
refuseOtherDrops()
createRoot(document.getElementById('root')!).render(<FloatingList />)
