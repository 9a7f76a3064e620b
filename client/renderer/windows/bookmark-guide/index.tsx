import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { BookmarkGuide } from './bookmark-guide.tsx'

startPage()
createRoot(document.getElementById('root')!).render(<BookmarkGuide />)
