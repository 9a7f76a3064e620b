import { expect, it } from 'vitest'
import { completePreference, type SystemPaths } from './complete-preference.ts'

it('takes no home for a desktop, and finds the folders where they lie today', async () => {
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
