import { later } from '../../../../foundation/later.tsx'
import { defineDialog } from '../../../../modals/dialog.ts'

export const openShareSettings = defineDialog(
  'share_settings',
  later(async () => (await import('./share-settings-modal.tsx')).ShareSettingsModal),
)
export const openShareLimit = defineDialog(
  'share_limit',
  later(async () => (await import('./share-limit-modal.tsx')).ShareLimitModal),
)
export const openShareResult = defineDialog(
  'share_result',
  later(async () => (await import('./share-result-modal.tsx')).ShareResultModal),
)
export const openBatchShareResult = defineDialog(
  'batch_share_result',
  later(async () => (await import('./batch-share-result.tsx')).BatchShareResult),
)
