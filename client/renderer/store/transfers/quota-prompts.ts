import { EUploadErrorCode } from '#shared/enumeration.ts'
import { openPayPanel, type PayPanelRequest } from '../../controls/members/open-pay-panel.ts'
import { store } from '../page-store.ts'

const QUIET_MS = 5000

/**
 * Offers a better membership when the service refuses a file. If it refuses a thousand files, the offer appears only
 * once: each call prolongs the pause before the next offer.
 */
function createPrompt(request: PayPanelRequest): () => void {
  let last = Number.NEGATIVE_INFINITY
  return () => {
    const now = performance.now()
    const isQuiet = now - last >= QUIET_MS
    last = now
    if (isQuiet && !store.getState().user.userInfo.isZVip) openPayPanel(request)
  }
}

const SPACE_USED = '网盘空间不足，请清理文件后重试'
const promptUploadSpace = createPrompt({ entry: 'space_upload', reason: SPACE_USED })
const promptUploadFileTooBig = createPrompt({ entry: 'upload_size', reason: '文件大小超限，无法上传' })
const promptBackupFileTooBig = createPrompt({ entry: 'backup_size', reason: '文件大小超限，无法备份' })
export const promptBackupFlowPurchase = createPrompt({ entry: 'space_backup', reason: '本月备份流量已用完' })
export const promptUnzipSpacePurchase = createPrompt({ entry: 'space_unarchive', reason: SPACE_USED })

export function promptUploadQuotaPurchase(code: number): void {
  if (code === EUploadErrorCode.NO_MORE_SPACE) promptUploadSpace()
  else if (code === EUploadErrorCode.UPLOAD_FILE_TOO_LARGE) promptUploadFileTooBig()
}

export function promptBackupQuotaPurchase(code: number): void {
  if (code === EUploadErrorCode.NO_MORE_SPACE) promptUploadSpace()
  else if (code === EUploadErrorCode.UPLOAD_FILE_TOO_LARGE) promptBackupFileTooBig()
}
