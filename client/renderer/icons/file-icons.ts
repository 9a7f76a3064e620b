import { EPreviewFileKind, ERiskType } from '#shared/enumeration.ts'
import { getFileTypeKeyByName } from '#shared/file-types/extensions.ts'
import { getIconNameOfType } from '#shared/file-types/icon-names.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { type FileKindRecord, getFileTypeKey } from '#shared/file-types/type-key.ts'
import { driveQueryParams } from '#shared/request/index.ts'
import { setUrlQuery } from '#shared/url.ts'
import { shell } from '#shell/page'
import { getIconPicture } from './pictures.ts'

const EThumbnailQuality = { Normal: 0, Hight: 1 } as const
export type EThumbnailQuality = (typeof EThumbnailQuality)[keyof typeof EThumbnailQuality]

export interface FileIconRecord extends FileKindRecord {
  thumbnail?: string
  icon_id?: string
  risk_type?: number
}

export interface FileIconOptions {
  ignoreThumbnail?: boolean
  riskType?: number
  /** Others will see it: already a middle risk hides the thumbnail. */
  isShare?: boolean
  isFolder?: boolean
  quality?: EThumbnailQuality
}

function iconOf(key: EFileTypeKey): string {
  return getIconPicture(getIconNameOfType(key))
}

export function getIconByType({ fileType, fileName }: { fileType: EFileTypeKey; fileName?: string }): string {
  return iconOf(fileType === EFileTypeKey.OTHERS ? getFileTypeKeyByName(fileName) : fileType)
}

function getItemIcon({ file }: { file: FileKindRecord }): string {
  return iconOf(getFileTypeKey(file))
}

/** The service gives thumbnails only to requests that name the client. */
function getThumbnailParams(url: string): string {
  return setUrlQuery(url, driveQueryParams)
}

/** What an `img` of this page shows for a file: its thumbnail where it has a harmless one, else its icon. */
export function getFileIcon(file: FileIconRecord, options: FileIconOptions = {}): string {
  if (options.isFolder) return iconOf(EFileTypeKey.FOLDER)
  if (file.thumbnail && !options.ignoreThumbnail && !isRisky(options)) {
    const url = getThumbnailParams(file.thumbnail)
    const high = options.quality === EThumbnailQuality.Hight
    return shell.pictureUrl(high ? url.replace('/thumbnail?', '/quick?') : url)
  }
  if (file.icon_id && Object.hasOwn(EPreviewFileKind, file.icon_id)) {
    return iconOf(EPreviewFileKind[file.icon_id as keyof typeof EPreviewFileKind])
  }
  return getItemIcon({ file })
}

function isRisky({ riskType, isShare }: FileIconOptions): boolean {
  if (riskType === ERiskType.HIGH) return true
  return isShare === true && (riskType === ERiskType.MIDDLE || riskType === ERiskType.LOW_MIDDLE)
}

export function getHighQualityThumbnail(
  file: FileIconRecord,
  options?: FileIconOptions,
  more?: FileIconOptions,
): string {
  return getFileIcon(file, {
    ...more,
    ...options,
    quality: EThumbnailQuality.Hight,
    riskType: file.risk_type,
  })
}
