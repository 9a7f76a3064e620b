import { createRoot } from 'react-dom/client'
import type { ActivityItem } from '#shared/activities.ts'
import { onStartData } from '../../foundation/start-data.ts'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { ActivityNotice } from './activity-notice.tsx'

startPage()
const root = createRoot(document.getElementById('root')!)
onStartData<{ readonly data: ActivityItem }>(({ data }) => root.render(<ActivityNotice activity={data} />))
