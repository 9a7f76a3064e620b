import { defineDialog } from '../../../modals/dialog.ts'
import { FastDownloadQuotaModal } from './fast-quota-modal.tsx'
import { DownloadFlowNotice, DownloadFlowOverNotice } from './flow-notices.tsx'

// The store opens these two dialogs by their names when it learns how much high-speed traffic the user has left.
defineDialog('notice_download_flow', DownloadFlowNotice)
defineDialog('notice_download_flowover', DownloadFlowOverNotice)

export const openFastQuota = defineDialog('search_fast_download_quota', FastDownloadQuotaModal)
