import type { Capability } from '../capability.ts'
import { windowsRegistry } from '../desktop/windows/index.ts'
import { isTencentSoftwareInstall } from '../desktop/windows/registry.ts'
import type { Main } from '../main.ts'
import { completePreference } from './complete-preference.ts'
import { createOfficeChannel } from './office.ts'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** The settings of backups. What they do runs in the engine of transfers. */
export const backup = (main: Main) => {
  const { shell, stores, transfers } = main
  const office = createOfficeChannel(main)
  return {
    name: 'backup',
    handlers: {
      // The programs tell it in the registry of Windows alone.
      'biz.tcInstallInfo': async () => ({
        qq: windowsRegistry !== null && (await isTencentSoftwareInstall(windowsRegistry, 'QQ')),
        wc: windowsRegistry !== null && (await isTencentSoftwareInstall(windowsRegistry, 'WeChat')),
      }),
      async 'user.getBackupPreference'() {
        for (;;) {
          const stored = stores.getBackupPreference()
          if (!stored) return undefined
          const complete = await completePreference(stored, name => shell.system.path(name))
          // Meanwhile it may have been changed, or be another user's.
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
