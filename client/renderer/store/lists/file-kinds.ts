import { EFileType, EPreviewWay, ERiskType } from '#shared/enumeration.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'
import type { DriveFile } from '../../api/drive-file.ts'
import { isFlutterAudioSwitchOn } from '../../foundation/resource-config.ts'

const GIB = 1024 ** 3

export const isFolder = ({ file_type }: DriveFile) => file_type === EFileType.FOLDER

export const isDocument = ({ obj_category }: DriveFile) => obj_category?.toLowerCase() === 'doc'

export const isHighRisk = (riskType?: number) => riskType === ERiskType.HIGH

export const isMiddleOrHighRisk = (riskType?: number) => riskType === ERiskType.MIDDLE || isHighRisk(riskType)

/** Holds wherever the window offers to share files. */
export function canShare(files: readonly DriveFile[]): boolean {
  const { enableShare } = store.getState().sys.common_config
  return enableShare !== false && !files.some(({ risk_type }) => isMiddleOrHighRisk(risk_type))
}

/** Shown as written or formatted text, in a window of its own. */
export function isRichTextPreview({ preview_way }: DriveFile): boolean {
  return preview_way === EPreviewWay.docCodeText || preview_way === EPreviewWay.docMarkdownText
}

/** What the service can open as an archive. */
export function isArchiveMime(formatType = ''): boolean {
  return /application\/(vnd\.rar|zip|x-7z-compressed|x-rar-compressed|rar)/.test(formatType)
}

export function isUnzipTooLarge({ format_type = '', size = 0 }: DriveFile): boolean {
  if (/application\/x-7z-compressed/.test(format_type)) return size > 5 * GIB
  return isArchiveMime(format_type) && size > 12 * GIB
}

/** Members of the higher tiers may open archives of any size. */
export function canUnzip(record: DriveFile): boolean {
  if (getFileTypeKey(record) !== EFileTypeKey.ZIP) return false
  return store.getState().user.userInfo.isSVip === true || !isUnzipTooLarge(record)
}

/** A song that the player takes. */
export const isPlayable = (record: DriveFile) =>
  getFileTypeKey(record) === EFileTypeKey.MUSIC && isFlutterAudioSwitchOn()

/** Whether the client has something to show the file with. */
export function canOpenFile(record: DriveFile): boolean {
  if (record.preview_way || isFolder(record)) return true
  if (isHighRisk(record.risk_type)) return false
  const key = getFileTypeKey(record)
  if (key === EFileTypeKey.VIDEO || key === EFileTypeKey.IMAGE || key === EFileTypeKey.TORRENT) return true
  if (isPlayable(record)) return true
  return isDocument(record) || canUnzip(record)
}
