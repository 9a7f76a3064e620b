import { dispatch } from '../store/index.ts'
import { FastDownloadQuotaModal } from './downloads/fast-quota-modal.tsx'
import { DownloadFlowNotice, DownloadFlowOverNotice } from './downloads/flow-notices.tsx'
import { UploadModal } from './uploads/upload-modal.tsx'
import { UPLOAD_MODAL } from './uploads/upload-requests.ts'

const { registerModal } = dispatch.modal

/** Opened by these names from the store, and from other windows. */
export function registerTransferDialogs(): void {
  registerModal({ name: UPLOAD_MODAL, Modal: UploadModal })
  registerModal({ name: 'notice_download_flow', Modal: DownloadFlowNotice })
  registerModal({ name: 'notice_download_flowover', Modal: DownloadFlowOverNotice })
  registerModal({ name: 'search_fast_download_quota', Modal: FastDownloadQuotaModal })
}
