import { getPlatformName } from '#shared/platform.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { bridge } from '../../foundation/bridge.ts'
import { later } from '../../foundation/later.tsx'
import { getStorage, setStorage } from '../../foundation/local-storage.ts'
import { modalBus } from '../../foundation/modal-bus.ts'
import { confirm } from '../../modals/confirm.ts'
import { defineDialog } from '../../modals/dialog.ts'
import { loginBus } from '../../store/buses.ts'
import { dispatch, store } from '../../store/index.ts'
import type { Capability } from '../capability.ts'
import { isAlertDue, newVersionFor } from './new-version.ts'

const NAME = 'version_update'
const OFFERED_LAUNCH = 'since_launch'
const SHORTCUT = 'add_shortcut'
const OFFERED_SHORTCUT = `guide:${SHORTCUT}`
const SPOT = { c: 'function', d: 'sepup' }

let system: string | undefined

async function readSystem(): Promise<string> {
  const platform = getPlatformName()
  return platform === 'mac' ? `mac_${(await bridge.invoke('sys.getSystemInfo')).osarch}` : platform
}

/** The prompts decide when it opens. */
async function tellOfNewVersion(): Promise<void> {
  const config = store.getState().sys.pc_client_config
  if (!isAlertDue(config, shell.startRecord.version)) return
  system ??= await readSystem()
  const news = newVersionFor(config, system)
  if (news) modalBus.emit('open', { name: NAME, modalProps: { news } })
}

/** Once a user: backups are in time only while the client runs. */
async function offerLaunchWithSystem(): Promise<void> {
  await dispatch.preference.follow()
  const { user, preference } = store.getState()
  const isOn = preference.permissionSwitch.autoLaunchEnable
  if (!user.userInfo.backup_status || isOn || getStorage(OFFERED_LAUNCH, true)) return
  setStorage(OFFERED_LAUNCH, 1, true)
  appQuenta.exposure('automatic_open_show', SPOT)
  const isWanted = await confirm({
    title: '设置',
    content: '为了帮助您文件及时备份，现为您打开开机自动启动客户端功能',
    cancelText: '再想想',
    confirmText: '现在打开',
  })
  if (!isWanted) return
  appQuenta.click('automatic_open_click', SPOT)
  await dispatch.preference.setAutoLaunchEnable(true)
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
    defineDialog(
      SHORTCUT,
      later(async () => (await import('./add-shortcut-modal.tsx')).AddShortcutModal),
    )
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
