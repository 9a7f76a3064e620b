import { setTimeout as wait } from 'node:timers/promises'
import type { Capability } from '../capability.ts'
import { windowsRegistry } from '../desktop/windows/index.ts'
import { isTencentSoftwareInstall } from '../desktop/windows/registry.ts'
import { log } from '../log/loggers.ts'
import type { Main } from '../main.ts'
import { completePreference } from './complete-preference.ts'
import { createOfficeChannel, openOfficeAddin } from './office.ts'
import type { OfficeAddin } from './office-addin.ts'

/**
 * The client installs the add-in for the office programs only after this time. Doing it sooner would slow down the
 * start.
 */
const INSTALL_AFTER_MS = 4000

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Gives pages the settings for backups. The transfer engine makes the backups. */
export const backup = (main: Main) => {
  const { shell, stores, transfers, events } = main
  const addin = openOfficeAddin(main)
  const office = createOfficeChannel(main, addin)

  /**
   * Installs the add-in for the office programs, unless the user has switched off the backup of office documents. This
   * backup only works through the add-in.
   */
  async function installAddin(addin: OfficeAddin): Promise<void> {
    await wait(INSTALL_AFTER_MS, null, { ref: false })
    if (stores.getBackupPreference()?.officeBackup?.enable === false) return
    const { code, message } = await addin.handleInstallOfficeDll()
    log.log('[office] the add-in:', code, message)
  }
  if (addin) {
    let isAsked = false
    events.on('user-reported', ({ isLogin }) => {
      if (!isLogin || isAsked) return
      isAsked = true
      installAddin(addin).catch(error => log.warn('[office] the add-in could not be installed', error))
    })
  }

  return {
    name: 'backup',
    handlers: {
      // Chat programs can only be found through the registry of Windows. On other systems, none counts as installed.
      'biz.tcInstallInfo': async () => ({
        qq: windowsRegistry !== null && (await isTencentSoftwareInstall(windowsRegistry, 'QQ')),
        wc: windowsRegistry !== null && (await isTencentSoftwareInstall(windowsRegistry, 'WeChat')),
      }),
      async 'user.getBackupPreference'() {
        for (;;) {
          const stored = stores.getBackupPreference()
          if (!stored) return undefined
          const complete = await completePreference(stored, name => shell.system.path(name))
          // Look the folders up again if the settings have changed in between, or another user has signed in.
          if (!isSame(stored, stores.getBackupPreference())) continue
          if (!isSame(complete, stored)) stores.setBackupPreference(complete)
          void transfers.setBackup({ preference: complete })
          return complete
        }
      },
      'user.setBackupPreference'(changes) {
        stores.setBackupPreference(changes)
        void transfers.setBackup({ preference: stores.getBackupPreference() ?? {} })
      },
    },
    afterWindow: () => office.open(),
    quit: () => office.close(),
  } satisfies Capability
}
