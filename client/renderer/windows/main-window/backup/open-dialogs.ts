import { later } from '../../../foundation/later.tsx'
import { defineDialog } from '../../../modals/dialog.ts'

const load = () => import('./dialogs/index.ts')

export const openRemoveBackup = defineDialog(
  'remove_backup',
  later(async () => (await load()).RemoveBackupModal),
)
export const openNewFeatureGuide = defineDialog(
  'new_feature_guide',
  later(async () => (await load()).NewFeatureGuideModal),
)
// This dialog opens only when the service sends its name. So no function for opening it is exported.
defineDialog(
  'notice_backup',
  later(async () => (await load()).BackupNoticeModal),
)
export const openBackupSniffing = defineDialog(
  'backup_sniffing',
  later(async () => (await load()).BackupSniffingModal),
)
