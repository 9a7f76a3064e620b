import { createRoot } from 'react-dom/client'
import { shell } from '#shell/page'
import { bridge } from '../../foundation/bridge.ts'
import { startPage } from '../../foundation/start-page.ts'
import '../../look/base.ts'
import { createStore } from '../../store/create-store.ts'
import { followedUser } from '../../store/user/followed-user.ts'
import { AwardWindow } from './award-window.tsx'

startPage()
const store = createStore({ user: followedUser })
const { productId = '' } = (shell.startRecord['initData'] as { productId?: string } | undefined) ?? {}
const root = createRoot(document.getElementById('root')!)

void store.dispatch.user.follow().then(() => {
  root.render(<AwardWindow productId={productId} user={store.getState().user} />)
})
bridge.on('user:update', ({ isLogin }) => {
  if (isLogin === false) void bridge.invoke('private:close')
})
