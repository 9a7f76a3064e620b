import type { IconName } from './file-types/icon-names.ts'

/** Where a backed-up folder comes from. */
export const EBackupType = {
  specify: 'specify',
  weixin: 'weixin',
  qq: 'qq',
  desktop: 'desktop',
  documents: 'documents',
  downloads: 'downloads',
} as const
export type EBackupType = (typeof EBackupType)[keyof typeof EBackupType]

/** The service's name of the kind, the name of its folder in the drive, and its picture. */
export const BackupTypeConfig: Readonly<
  Record<EBackupType, { fetchBackupType: string; dirName?: string; fileIcon: IconName }>
> = {
  specify: { fetchBackupType: 'FILE_DIR', fileIcon: 'file-pc-backup' },
  weixin: { fetchBackupType: 'WEIXIN', dirName: '来自：电脑微信', fileIcon: 'file-wechat-backup' },
  qq: { fetchBackupType: 'QQ', dirName: '来自：电脑QQ', fileIcon: 'file-qq-backup' },
  desktop: { fetchBackupType: 'DESKTOP', dirName: '来自：电脑桌面', fileIcon: 'file-microsoft-backup' },
  documents: { fetchBackupType: 'DOCUMENT', dirName: '来自：电脑文档', fileIcon: 'file-document-backup' },
  downloads: { fetchBackupType: 'DOWNLOAD', dirName: '来自：电脑下载', fileIcon: 'file-download-backup' },
}
