import { buildBackupExtFilter, takesNothing } from '#shared/backup/file-types.ts'
import {
  type AddBackupFailure,
  EAddBackupError,
  type EBackupType,
  getInvalidDirText,
} from '#shared/backup/kinds.ts'
import { entryName } from '#shared/backup/preference.ts'
import { backupSetting, reportBackupEnableFailure } from '#shared/backup/trackers.ts'
import { bridge } from '../../foundation/bridge.ts'
import { toast } from '../../foundation/toast.ts'
import { readPreference } from './use-backup-preference.ts'

/** Of the floating list's requests this window shows nothing. */
export const FROM_WINDOW = 'window-preference'

const ask = (channel: string, payload: object) =>
  bridge
    .invoke('sys.sendToWins', { names: ['main'], channel, payload: { ...payload, fromWindow: FROM_WINDOW } })
    .catch(error => console.error('[preference]', error))

/** Has the main window back up the folder of this kind, unless there is nothing to be backed up. */
export async function enableBackup(type: EBackupType): Promise<void> {
  const setting = (await readPreference())?.[entryName(type)]?.setting
  const { path = '', pathExist, fileTypes = [] } = setting ?? {}
  backupSetting.backupSetSwitchClick(type, true)
  const refuse = (failure: AddBackupFailure, text: string) => {
    reportBackupEnableFailure({ backupType: type, failure }, path, '')
    toast.error(text)
  }
  if (!setting) {
    refuse('PendingInitializationBackup', '设置初始化中，请重启设置窗口再进行备份设置')
  } else if (!path || !pathExist) refuse('PathNotFound', getInvalidDirText(type))
  else if (takesNothing(buildBackupExtFilter(fileTypes, type))) {
    refuse('FileTypesNotCheck', EAddBackupError.FileTypesNotCheck)
  } else await ask('browser:createBackupDir', { dirPath: path, type, shouldToast: false })
}

export async function disableBackup(backupType: EBackupType): Promise<void> {
  await ask('browser:removeSpecialBackupDir', { backupType, shouldToast: false })
}
