import type { EBackupType } from '#shared/backup/kinds.ts'

/** Kinds that one click backs up, in this order. */
export const QUICK_STARTS: readonly { readonly type: EBackupType; readonly text: string }[] = [
  { type: 'weixin', text: '开启微信备份' },
  { type: 'qq', text: '开启QQ备份' },
  { type: 'desktop', text: '开启桌面备份' },
  { type: 'documents', text: '开启文档备份' },
  { type: 'downloads', text: '开启下载备份' },
]
