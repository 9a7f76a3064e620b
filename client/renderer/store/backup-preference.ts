import type { BackupPreference } from '#shared/bridge-methods.ts'

const ENTRIES = new Map([
  ['specify', 'specifyBackup'],
  ['weixin', 'weixinBackup'],
  ['qq', 'qqBackup'],
  ['desktop', 'desktopBackup'],
  ['documents', 'documentsBackup'],
  ['downloads', 'downloadsBackup'],
])

/** The settings of one kind of backup. Some kinds, like "office", have none. */
export function getBackupPreferenceByType(
  preference: BackupPreference,
  type: string | undefined,
): BackupPreference[string] | undefined {
  const entry = ENTRIES.get(type ?? '')
  return entry === undefined ? undefined : preference[entry]
}
