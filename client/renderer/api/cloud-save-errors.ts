import { EOfflineErrorCode } from '#shared/enumeration.ts'

interface CloudSaveErrorInfo {
  readonly message: string
  /** What the user can buy to solve the problem; "" if nothing helps. */
  readonly openName: '' | 'openPay' | 'openCapacity'
}

const REASONS: Readonly<Record<number, string>> = {
  [EOfflineErrorCode.SAVE_TIMES_LIMIT]: '收藏次数已用完',
  [EOfflineErrorCode.FILE_SAVE_TIMES_LIMIT]: '收藏次数已用完',
  [EOfflineErrorCode.INSUFFICIENT_SPACE]: '网盘空间已满',
  [EOfflineErrorCode.SINGLE_FILE_SIZE_LIMIT]: '文件超过40G，无法存储',
  [EOfflineErrorCode.PARSING_FAILED]: '不支持该资源',
  [EOfflineErrorCode.UNSUPPORTED_DOWNLOAD_LINKS]: '不支持该资源',
  [EOfflineErrorCode.VIOLATION_RESOURCES]: '违规资源无法创建',
  [EOfflineErrorCode.TASK_IS_BLACK]: '违规资源无法创建',
  [EOfflineErrorCode.SINGLE_BT_FILE_SIZE_LIMIT]: '文件大小超限',
  [EOfflineErrorCode.SINGLE_BT_TASK_LIMIT]: '任务大小超限',
  [EOfflineErrorCode.DUPLICATE_SUBMISSION]: '任务重复提交',
}

/** Why the service doesn't save a link, in words for the user. */
export function getCloudSaveErrorInfo(code: unknown, isSVip: boolean): CloudSaveErrorInfo {
  const message = `云收藏失败，${REASONS[code as number] ?? '请稍后再试'}`
  switch (code) {
    case EOfflineErrorCode.SAVE_TIMES_LIMIT:
    case EOfflineErrorCode.FILE_SAVE_TIMES_LIMIT:
      return { message, openName: 'openPay' }
    case EOfflineErrorCode.SINGLE_FILE_SIZE_LIMIT:
      return { message, openName: isSVip ? '' : 'openPay' }
    case EOfflineErrorCode.INSUFFICIENT_SPACE:
      return { message, openName: isSVip ? '' : 'openCapacity' }
    default:
      return { message, openName: '' }
  }
}
