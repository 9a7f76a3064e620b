import { envConfig } from '#shared/env-config.ts'
import { shell } from '#shell/page'
import { bridge } from '../../../foundation/bridge.ts'
import { store } from '../../../store/index.ts'
import type { UserState } from '../../../store/user/user-model.ts'

/** At the start, the floating ball waits until the first list of files is drawn, but not longer than this. */
const LONGEST_WAIT_MS = 5000

/**
 * Opens and closes the floating ball: a small window on the desktop that shows the running transfers while a user is
 * signed in.
 */
export const floatingWindowController = {
  inited: false,
  enable: true,
  /**
   * Resolves when the main window has drawn its first list of files, or after a few seconds at the latest. The floating
   * ball appears only then. Null until the ball is first needed.
   */
  firstList: null as Promise<void> | null,

  open(user: UserState | undefined): void {
    if (this.inited || !this.enable) return
    if (!user?.uid || !user.memberInfo?.member_type || !envConfig.enableFloatWindow) return
    // On a desktop that chooses the size of each window itself, the floating ball could cover everything else.
    if (!shell.startRecord['abilities']?.placedWindows) return
    this.inited = true
    const { isSVip = false } = user.userInfo
    this.firstList ??= firstListDrawn()
    const opening = this.firstList.then(async () => {
      if (this.inited) await bridge.invoke('sys.openFloatingWindow', { isSVip })
    })
    opening.catch(error => {
      console.error('[floating]', error)
      this.inited = false
    })
  },

  close(): void {
    this.inited = false
    bridge.invoke('sys.closeWindow', { name: 'floating' }).catch(error => console.error('[floating]', error))
  },

  updateEnable(enabled: boolean): void {
    this.enable = enabled
    if (enabled) this.open(store.getState().user)
    else this.close()
  },
}

async function firstListDrawn(): Promise<void> {
  const hasList = () =>
    Object.values(store.getState().file).some(list => (list as { firstFetched?: boolean })?.firstFetched)
  await new Promise<void>(done => {
    const timer = setTimeout(end, LONGEST_WAIT_MS)
    const off = store.subscribe(look)
    function look() {
      if (hasList()) end()
    }
    function end() {
      clearTimeout(timer)
      off()
      done()
    }
    look()
  })
  await new Promise(done => requestIdleCallback(done, { timeout: LONGEST_WAIT_MS }))
}
