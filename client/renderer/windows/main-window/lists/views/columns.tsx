import { FILE_TYPE_NAMES } from '#shared/file-types/keys.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'
import { formatSize } from '#shared/formats/numbers.ts'
import { formatTimestamp } from '#shared/formats/times.ts'
import type { DriveFile } from '../../../../api/drive-file.ts'
import { isFolder } from '../../../../store/lists/file-rules.ts'
import type { ListColumn } from '../list-description.ts'

export const formatTime = (time: number | undefined) =>
  time ? formatTimestamp(time, 'YYYY-MM-DD hh:mm') : ''

export const formatDate = ({ updated_at }: DriveFile) => formatTime(updated_at)

export const sizeColumn: ListColumn = {
  key: 'size',
  title: '大小',
  width: 'max(9%, 72px)',
  sort: { field: 'size', order: 'desc' },
  render: record => (isFolder(record) ? '-' : formatSize(record.size ?? 0)),
}

export const typeColumn: ListColumn = {
  key: 'type',
  title: '文件类型',
  width: '13%',
  sort: { field: 'category', order: 'asc' },
  render: record => FILE_TYPE_NAMES[getFileTypeKey(record)],
}

export const dateColumn: ListColumn = {
  key: 'date',
  title: '修改日期',
  width: 'max(14%, 124px)',
  sort: { field: 'updated_at', order: 'desc' },
  render: formatDate,
}
