import { bridge as calls } from '../../../client/renderer/foundation/bridge.ts'
import { startPage } from '../../../client/renderer/foundation/start-page.ts'
import { bindToast } from '../../../client/renderer/foundation/toast.ts'
import { loginBus } from '../../../client/renderer/store/buses.ts'
import { store } from '../../../client/renderer/store/index.ts'
import { SESSION_ENDED } from '../../../client/renderer/store/user/user-session.ts'

// A test page that is loaded in place of the main window's page. It has the same store, but no screens. The tests read
// the store and call its functions.
startPage({ onSessionEnded: () => store.dispatch.user.logout(SESSION_ENDED) })

declare global {
  /**
   * The page records here what happens, oldest first, so that tests can check it: the text of each toast, and "login"
   * with the user's id for each sign-in.
   */
  var events: string[]
  var bridge: typeof calls
}
globalThis.events = []
globalThis.bridge = calls
bindToast({
  success: text => void events.push(text),
  error: text => void events.push(text),
})
loginBus.on('login', ({ uid }) => void events.push(`login ${uid}`))
