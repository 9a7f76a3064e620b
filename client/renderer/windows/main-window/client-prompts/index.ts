import { getPlatformName } from '#shared/platform.ts'
import { shell } from '#shell/page'
import { bridge } from '../../../foundation/bridge.ts'
import { later } from '../../../foundation/later.tsx'
import { getStorage, setStorage } from '../../../foundation/local-storage.ts'
import { modalBus } from '../../../foundation/modal-bus.ts'
import { defineDialog } from '../../../modals/dialog.ts'
import { loginBus } from '../../../store/buses.ts'
import { dispatch, store } from '../../../store/index.ts'
import { versionAtHand } from '../../../store/updater-model.ts'
import type { Capability } from '../capability.ts'
import { AddShortcutModal } from './add-shortcut-modal.tsx'
import { isAlertDue, isSettled, newVersionFor } from './new-version.ts'
import { SINCE_LAUNCH, SinceLaunchModal } from './since-launch-modal.tsx'

const NAME = 'version_update'
const SHORTCUT = 'add_shortcut'
const OFFERED_SHORTCUT = `guide:${SHORTCUT}`

let system: string | undefined

async function readSystem(): Promise<string> {
  const platform = getPlatformName()
  return platform === 'mac' ? `mac_${(await bridge.invoke('sys.getSystemInfo')).osarch}` : platform
}

/** The prompts decide when it opens. */
async function tellOfNewVersion(): Promise<void> {
  const { sys, updater } = store.getState()
  const config = sys.pc_client_config
  // The next start takes the one that is at hand, and another prompt offers that.
  if (isSettled(updater, config.version)) return
  if (!isAlertDue(config, versionAtHand(updater) ?? shell.startRecord.version)) return
  system ??= await readSystem()
  const news = newVersionFor(config, system)
  if (news) modalBus.emit('open', { name: NAME, modalProps: { news } })
}

/** Once a user. */
async function offerLaunchWithSystem(): Promise<void> {
  await dispatch.preference.follow()
  const { user, preference } = store.getState()
  const isOn = preference.permissionSwitch.autoLaunchEnable
  if (user.userInfo.backup_status && !isOn && !getStorage(SINCE_LAUNCH, true))
    modalBus.emit('open', { name: SINCE_LAUNCH })
}

/** Never at the first sign-in: whoever comes back will come again. */
async function offerShortcut(): Promise<void> {
  const mark = getStorage<string>(OFFERED_SHORTCUT)
  if (!mark) setStorage(OFFERED_SHORTCUT, 'firstTime')
  if (mark !== 'firstTime' || !(await bridge.invoke('sys.getShouldSetShortcut'))) return
  setStorage(OFFERED_SHORTCUT, 'secondTime')
  modalBus.emit('open', { name: SHORTCUT })
}

const logged = (work: () => Promise<void>) => () => {
  work().catch(error => console.error('[client prompts]', error))
}

/** What the client says about itself: that there is a newer one, could start with the system, or lie on the desktop. */
export const clientPrompts: Capability = {
  start() {
    defineDialog(
      NAME,
      later(async () => (await import('./new-version-modal.tsx')).NewVersionModal),
    )
    defineDialog(SHORTCUT, AddShortcutModal)
    defineDialog(SINCE_LAUNCH, SinceLaunchModal)
    const look = logged(tellOfNewVersion)
    store.subscribe(({ sys }, before) => {
      if (sys.pc_client_config !== before.sys.pc_client_config) look()
    })
    addEventListener('click', ({ target }) => {
      if (target instanceof Element && target.closest('.main-window')) look()
    })
    loginBus.on('login', logged(offerLaunchWithSystem))
    let isOffered = false
    loginBus.on('login', () => {
      // Tells again when the service was out of reach at first.
      if (!isOffered) logged(offerShortcut)()
      isOffered = true
    })
  },
}
