import { expect, it } from 'vitest'
import type { BackupPreference } from '#shared/backup/preference.ts'
import { mergeChanges } from '#shared/merge-changes.ts'
import type { Main } from '../main.ts'
import { completePreference, type SystemPaths } from './complete-preference.ts'
import { backup } from './index.ts'

it('finds where the backed-up folders are now, and never backs up the whole home folder', async () => {
  const paths = { home: '/', desktop: '/', documents: import.meta.dirname, downloads: '/nowhere' }
  const pathOf: SystemPaths = name => paths[name]
  const stored = { documentsBackup: { enable: true, setting: { path: '/once', fileTypes: ['pdf'] } } }
  const complete = await completePreference(stored, pathOf)
  expect(complete).toMatchObject({
    desktopBackup: { enable: false, setting: { path: '', pathExist: false } },
    documentsBackup: {
      enable: true,
      setting: { path: paths.documents, pathExist: true, fileTypes: ['pdf'], backupMode: 'EAGERLY_UPDATE' },
    },
    downloadsBackup: { setting: { path: '/nowhere', pathExist: false } },
  })
})

it('keeps the new value if the user changes a setting while the client looks up the backed-up folders', async () => {
  let preference: BackupPreference = { qqBackup: { enable: false } }
  const stores = {
    getBackupPreference: () => preference,
    setBackupPreference(changes: object) {
      preference = mergeChanges(preference, changes)
    },
  }
  const shell = { system: { path: () => '/nowhere' } }
  const { handlers } = backup({ shell, stores, transfers: { setBackup() {} } } as unknown as Main)
  const asked = handlers['user.getBackupPreference']()
  stores.setBackupPreference({ qqBackup: { enable: true } })
  expect((await asked)?.qqBackup?.enable).toBe(true)
  expect(preference.qqBackup?.enable).toBe(true)
})
