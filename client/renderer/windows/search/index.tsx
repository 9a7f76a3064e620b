import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { writeAssociationConfig } from '../../foundation/search-history.ts'
import { SearchPage } from './search-page.tsx'
import { store } from './store.ts'

// This page doesn't use Ant Design, so that the search panel opens at once.
startPage()
// Each time the client starts, the search begins with the drive, even if the user has last searched the web.
void store.dispatch.user.follow().then(() => writeAssociationConfig({ activeType: 'file' }))
createRoot(document.getElementById('root')!).render(<SearchPage />)
