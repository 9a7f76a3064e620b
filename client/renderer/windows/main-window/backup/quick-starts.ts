import type { EBackupType } from '#shared/backup/kinds.ts'
import { entryName } from '#shared/backup/preference.ts'
import type { RootState } from '../../../store/model.ts'

/** Kinds that one click backs up, in this order. */
export const QUICK_STARTS: readonly { readonly type: EBackupType; readonly text: string }[] = [
  { type: 'weixin', text: '开启微信备份' },
  { type: 'qq', text: '开启QQ备份' },
  { type: 'desktop', text: '开启桌面备份' },
  { type: 'documents', text: '开启文档备份' },
  { type: 'downloads', text: '开启下载备份' },
]

/** The setting may say so of a kind whose folder the service no longer lists, as after a lost answer. */
export function isBackedUp(
  { backupTask: { restored, tasks }, backupPreference }: RootState,
  type: EBackupType,
): boolean {
  const isWanted = backupPreference[entryName(type)]?.enable === true
  return restored ? tasks.some(({ backupType }) => backupType === type) : isWanted
}
