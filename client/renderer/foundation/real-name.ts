import { BackupTypeConfig, type EBackupType } from '#shared/backup/kinds.ts'
import { Emitter } from '#shared/emitter.ts'

export interface BackupToRepeat {
  dirPath?: string
  /** The kind of the refused backup. Undefined if this version of the client doesn't know this kind. */
  type?: EBackupType
}

/**
 * Emitted when the service refuses a request because the account has no phone number yet. The main window then asks the
 * user for the number.
 */
export const realNameBus = new Emitter<{
  needBindRealName: undefined
  needBindRealName4Share: undefined
  needBindRealName4Backup: BackupToRepeat
}>()

/**
 * Call this when the service has refused a request because the user has no phone number yet. The main window then asks
 * for the number. If a new backup was refused, the window creates it afterwards.
 */
export function handleNeedRealName(url: string, body: any): void {
  if (!url.split('?')[0]!.endsWith('/backup/setting')) {
    realNameBus.emit('needBindRealName')
    return
  }
  const content = body?.backup_content?.[0]
  if (!content) return
  const kinds = Object.keys(BackupTypeConfig) as EBackupType[]
  const type = kinds.find(kind => BackupTypeConfig[kind].fetchBackupType === content.backup_type)
  realNameBus.emit('needBindRealName4Backup', { dirPath: content.backup_dirs?.[0], type })
}
