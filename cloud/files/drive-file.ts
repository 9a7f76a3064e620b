import type { FileRow } from './file-row.ts'
import { kindOf } from './kinds.ts'
import type { PictureAddresses, PictureFields } from './picture-addresses.ts'

/** The data that clients receive about a file or folder. */
export interface DriveFile extends PictureFields {
  fid: string
  pdir_fid: string
  file_name: string
  file_type: number
  dir: boolean
  file: boolean
  format_type: string
  size: number
  category: number
  obj_category: string
  icon_id?: string
  preview_way?: string
  risk_type: number
  created_at: number
  updated_at: number
  l_created_at: number
  l_updated_at: number
  l_shot_at?: number
  duration?: number
  include_items?: number
  last_version: number
  status: number
  file_source: string
  backup_sign: number
  name_space: number
  [further: string]: unknown
}

export function driveFile(row: FileRow, addresses: PictureAddresses): DriveFile {
  const isFile = row.file_type === 1
  const kind = isFile ? kindOf(row.file_name, row.format_type) : undefined
  return {
    fid: row.fid,
    pdir_fid: row.pdir_fid,
    file_name: row.file_name,
    file_type: row.file_type,
    dir: !isFile,
    file: isFile,
    format_type: row.format_type,
    size: row.size,
    category: row.category,
    obj_category: kind?.obj_category ?? '',
    ...(kind?.icon_id && { icon_id: kind.icon_id }),
    ...(kind?.preview_way && { preview_way: kind.preview_way }),
    risk_type: row.risk_type,
    created_at: row.created_at,
    updated_at: row.updated_at,
    l_created_at: row.l_created_at,
    l_updated_at: row.l_updated_at,
    ...(row.l_shot_at > 0 && { l_shot_at: row.l_shot_at }),
    ...(row.duration > 0 && { duration: row.duration }),
    ...(!isFile && { include_items: row.include_items }),
    last_version: row.version - 1,
    status: row.bin === 0 ? 1 : 0,
    file_source: row.file_source,
    backup_sign: row.file_source.includes('BACKUP') ? 1 : 0,
    name_space: 0,
    ...(isFile && addresses.of(row)),
  }
}
