import { defineDialog } from '../../../modals/dialog.ts'
import { FastDownloadQuotaModal } from './fast-quota-modal.tsx'
import { DownloadFlowNotice, DownloadFlowOverNotice } from './flow-notices.tsx'

// The store opens the first two dialogs by their names, once the service has reported the traffic.
defineDialog('notice_download_flow', DownloadFlowNotice)
defineDialog('notice_download_flowover', DownloadFlowOverNotice)

export const openFastQuota = defineDialog('search_fast_download_quota', FastDownloadQuotaModal)
