import { EUploadErrorCode } from '#shared/enumeration.ts'
import { uploadSwitch } from '#shared/request/index.ts'
import { openPayPanel } from '../controls/members/open-pay-panel.ts'

export const EQuotaPayScene = {
  uploadSpace: 'uploadSpace',
  unzipSpace: 'unzipSpace',
  backupFlow: 'backupFlow',
  uploadFileTooBig: 'uploadFileTooBig',
  backupFileTooBig: 'backupFileTooBig',
} as const
export type EQuotaPayScene = (typeof EQuotaPayScene)[keyof typeof EQuotaPayScene]

interface Scene {
  readonly popSource: string
  readonly payEntry: string
  /** What is wrong, and what helps without buying anything. */
  readonly text: string
}

const scenes: Readonly<Record<EQuotaPayScene, Scene>> = {
  uploadSpace: {
    popSource: 'space_upload',
    payEntry: 'space_upload',
    text: '网盘空间不足，请清理文件后重试',
  },
  unzipSpace: {
    popSource: 'space_unarchive',
    payEntry: 'space_unarchive',
    text: '网盘空间不足，请清理文件后重试',
  },
  backupFlow: {
    popSource: 'space_backup',
    payEntry: 'space_backup',
    text: '本月备份流量已用完',
  },
  uploadFileTooBig: {
    popSource: 'upload_size',
    payEntry: 'upload_size',
    text: '文件大小超限，无法上传',
  },
  backupFileTooBig: {
    popSource: 'backup_size',
    payEntry: 'backup_size',
    text: '文件大小超限，无法备份',
  },
}

const QUIET_MS = 5000

/** A thousand refused files are one reason to buy: the first call counts, and every further one prolongs the quiet. */
function createPrompt({ payEntry, text }: Scene): () => void {
  let last = Number.NEGATIVE_INFINITY
  return () => {
    const now = performance.now()
    const isQuiet = now - last >= QUIET_MS
    last = now
    if (isQuiet && !store.getState().user.userInfo.isZVip) openPayPanel({ entry: payEntry, reason: text })
  }
}

const promptUploadSpace = createPrompt(scenes.uploadSpace)
const promptUploadFileTooBig = createPrompt(scenes.uploadFileTooBig)
const promptBackupFileTooBig = createPrompt(scenes.backupFileTooBig)
export const promptBackupFlowPurchase = createPrompt(scenes.backupFlow)
export const promptUnzipSpacePurchase = createPrompt(scenes.unzipSpace)

export function promptUploadQuotaPurchase(code: number): void {
  if (code === EUploadErrorCode.NO_MORE_SPACE) promptUploadSpace()
  else if (code === EUploadErrorCode.UPLOAD_FILE_TOO_LARGE) promptUploadFileTooBig()
}

export function promptBackupQuotaPurchase(code: number): void {
  if (code === EUploadErrorCode.NO_MORE_SPACE) promptUploadSpace()
  else if (code === EUploadErrorCode.UPLOAD_FILE_TOO_LARGE) promptBackupFileTooBig()
}

/** The cashier has closed. */
export function triggerCanUseUpload(): void {
  uploadSwitch.trigger(true)
}
