import { later } from '../../../../foundation/later.tsx'
import { defineDialog } from '../../../../modals/dialog.ts'
import { SHARE_LIST } from '../share-model.ts'

// Opened by its name: it waits for its turn among the prompts.
defineDialog(
  SHARE_LIST,
  later(async () => (await import('./share-link-modal.tsx')).ShareLinkModal),
)
export const openShareReport = defineDialog(
  'report_share_file',
  later(async () => (await import('./report-share-modal.tsx')).ReportShareModal),
)
