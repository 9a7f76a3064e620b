import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { writeAssociationConfig } from '../../foundation/search-history.ts'
import { SearchPage } from './search-page.tsx'
import { store } from './store.ts'

// Without the control kit the panel is there in a moment.
startPage()
// Each start begins in the drive, whatever was searched last.
void store.dispatch.user.follow().then(() => writeAssociationConfig({ activeType: 'file' }))
createRoot(document.getElementById('root')!).render(<SearchPage />)
