import { BackupTypeConfig, type EBackupType } from '#shared/backup/kinds.ts'

/** Told to the page's document when the service wants a phone number bound; the main window opens the dialog. */
export const REAL_NAME_EVENTS = {
  needBindRealName: 'needBindRealName',
  needBindRealName4Share: 'needBindRealName4Share',
  needBindRealName4Backup: 'needBindRealName4Backup',
} as const

export interface BackupToRepeat {
  dirPath?: string
  /** Absent for a kind that this version doesn't know. */
  type?: EBackupType
}

export function dispatchRealNameEvent(name: keyof typeof REAL_NAME_EVENTS, detail?: BackupToRepeat): void {
  document.dispatchEvent(new CustomEvent(name, { detail }))
}

/** A refused backup can be made once the number is bound, so its folder goes along. */
export function handleNeedRealName(url: string, body: any): void {
  if (!url.split('?')[0]!.endsWith('/backup/setting')) {
    dispatchRealNameEvent('needBindRealName')
    return
  }
  const content = body?.backup_content?.[0]
  if (!content) return
  const kinds = Object.keys(BackupTypeConfig) as EBackupType[]
  const type = kinds.find(kind => BackupTypeConfig[kind].fetchBackupType === content.backup_type)
  dispatchRealNameEvent('needBindRealName4Backup', { dirPath: content.backup_dirs?.[0], type })
}
