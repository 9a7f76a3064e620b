import { createRoot } from 'react-dom/client'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { PlayerScreen } from './player-screen.tsx'
import './player.css'

startPage()
createRoot(document.getElementById('root')!).render(<PlayerScreen />)
