import { createRoot } from 'react-dom/client'
import { startPage } from '../foundation/start-page.ts'
import '../look/base.ts'
import { SearchPage } from './search-page.tsx'
import { store } from './store.ts'

// Without the control kit the panel is there in a moment.
startPage()
void store.dispatch.user.follow()
createRoot(document.getElementById('root')!).render(<SearchPage />)
