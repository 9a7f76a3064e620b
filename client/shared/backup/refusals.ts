import { buildBackupExtFilter, takesNothing } from './file-types.ts'
import { type AddBackupFailure, EAddBackupError, type EBackupType, getInvalidDirText } from './kinds.ts'
import type { BackupSetting } from './preference.ts'

interface Refusal {
  readonly failure: AddBackupFailure
  /** Message for the user. */
  readonly text: string
}

/** Returns the reason why this kind of folder can't be backed up with these settings. Undefined if it can. */
export function refusalOf(type: EBackupType, setting: BackupSetting | undefined): Refusal | undefined {
  if (!setting) {
    const text = '设置初始化中，请重启设置窗口再进行备份设置'
    return { failure: 'PendingInitializationBackup', text }
  }
  const { path, pathExist, fileTypes = [] } = setting
  if (!path || !pathExist) return { failure: 'PathNotFound', text: getInvalidDirText(type) }
  if (!takesNothing(buildBackupExtFilter(fileTypes, type))) return undefined
  return { failure: 'FileTypesNotCheck', text: EAddBackupError.FileTypesNotCheck }
}
