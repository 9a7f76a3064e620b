import { EPreviewFileKind, ERiskType } from '#shared/enumeration.ts'
import { getFileTypeKeyByName } from '#shared/file-types/extensions.ts'
import { getIconNameOfType } from '#shared/file-types/icon-names.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { type FileKindRecord, getFileTypeKey } from '#shared/file-types/type-key.ts'
import { driveQueryParams } from '#shared/request/index.ts'
import { setUrlQuery } from '#shared/url.ts'
import { shell } from '#shell/page'
import { getIconPicture } from './pictures.ts'

export interface FileIconRecord extends FileKindRecord {
  thumbnail?: string
  icon_id?: string
  risk_type?: number
}

export interface FileIconOptions {
  ignoreThumbnail?: boolean
  riskType?: number
  /** True for a file in a share. In shares, files with a medium risk have only an icon. */
  isShare?: boolean
  isFolder?: boolean
  isSharp?: boolean
}

function iconOf(key: EFileTypeKey): string {
  return getIconPicture(getIconNameOfType(key))
}

export function getIconByType({ fileType, fileName }: { fileType: EFileTypeKey; fileName?: string }): string {
  return iconOf(fileType === EFileTypeKey.OTHERS ? getFileTypeKeyByName(fileName) : fileType)
}

/**
 * Returns the address of the picture for a file. This is its thumbnail, or only an icon if there is no thumbnail or the
 * service has marked the file as risky.
 */
export function getFileIcon(file: FileIconRecord, options: FileIconOptions = {}): string {
  if (options.isFolder) return iconOf(EFileTypeKey.FOLDER)
  if (file.thumbnail && !options.ignoreThumbnail && !isRisky(options)) {
    // Add the client's name to the address, since the service gives thumbnails only to requests with such a name.
    const url = setUrlQuery(file.thumbnail, driveQueryParams)
    return shell.pictureUrl(options.isSharp ? url.replace('/thumbnail?', '/quick?') : url)
  }
  if (file.icon_id && Object.hasOwn(EPreviewFileKind, file.icon_id)) {
    return iconOf(EPreviewFileKind[file.icon_id as keyof typeof EPreviewFileKind])
  }
  return iconOf(getFileTypeKey(file))
}

function isRisky({ riskType, isShare }: FileIconOptions): boolean {
  if (riskType === ERiskType.HIGH) return true
  return isShare === true && (riskType === ERiskType.MIDDLE || riskType === ERiskType.LOW_MIDDLE)
}

export function getHighQualityThumbnail(file: FileIconRecord): string {
  return getFileIcon(file, { isSharp: true, riskType: file.risk_type })
}
