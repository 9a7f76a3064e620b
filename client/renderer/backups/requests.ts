import { buildBackupExtFilter, takesNothing } from '#shared/backup/file-types.ts'
import {
  type AddBackupFailure,
  EAddBackupError,
  type EBackupType,
  getInvalidDirText,
} from '#shared/backup/kinds.ts'
import { entryName } from '#shared/backup/preference.ts'
import { reportBackupEnableFailure } from '#shared/backup/trackers.ts'
import { bridge } from '../foundation/bridge.ts'
import { toast } from '../foundation/toast.ts'
import { readPreference } from './use-backup-preference.ts'

export interface Asking {
  /** By which the window knows the answers to its own requests. */
  readonly fromWindow: string
  /** For analytics. */
  readonly source?: string
  /** The main window says what went wrong. */
  readonly shouldToast?: boolean
  /** It shows its dialog of success, too. */
  readonly needOpenSniffingSucc?: boolean
  /** Before the main window is asked. */
  readonly complain?: (text: string) => void
}

const ask = (channel: string, payload: object) =>
  bridge
    .invoke('sys.sendToWins', { names: ['main'], channel, payload })
    .catch(error => console.error('[backup]', error))

/** Has the main window back up the folder of this kind, unless there is nothing to be backed up. */
export async function enableBackup(
  type: EBackupType,
  { complain = toast.error, ...asking }: Asking,
): Promise<void> {
  const setting = (await readPreference())?.[entryName(type)]?.setting
  const { path = '', pathExist, fileTypes = [] } = setting ?? {}
  const refuse = (failure: AddBackupFailure, text: string) => {
    reportBackupEnableFailure({ backupType: type, failure }, path, { source: '' })
    complain(text)
  }
  if (!setting) {
    refuse('PendingInitializationBackup', '设置初始化中，请重启设置窗口再进行备份设置')
  } else if (!path || !pathExist) refuse('PathNotFound', getInvalidDirText(type))
  else if (takesNothing(buildBackupExtFilter(fileTypes, type))) {
    refuse('FileTypesNotCheck', EAddBackupError.FileTypesNotCheck)
  } else await ask('browser:createBackupDir', { dirPath: path, type, shouldToast: false, ...asking })
}

export async function disableBackup(backupType: EBackupType, fromWindow: string): Promise<void> {
  await ask('browser:removeSpecialBackupDir', { backupType, fromWindow, shouldToast: false })
}
