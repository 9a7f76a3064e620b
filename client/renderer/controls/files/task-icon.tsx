import { clsx } from 'clsx'
import { ETaskNodeType, ETaskType } from '#shared/enumeration.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getIconTypeByFormat } from '#shared/file-types/type-key.ts'
import {
  type FileIconOptions,
  type FileIconRecord,
  getFileIcon,
  getIconByType,
} from '../../icons/file-icons.ts'

interface TaskKind {
  readonly nodeType?: ETaskNodeType
  readonly taskType?: ETaskType
  readonly formatType?: string | undefined
  readonly fileName: string
}

/** The picture of what a task moves. */
export function getTaskIcon({ nodeType, taskType, formatType = '', fileName }: TaskKind): string {
  const isBackupFolder = nodeType === ETaskNodeType.DIR && taskType === ETaskType.BACKUP
  const fileType = isBackupFolder
    ? EFileTypeKey.BACKUP
    : getIconTypeByFormat({ formatType, fileName, ...(nodeType !== undefined && { nodeType }) })
  return getIconByType({ fileType, fileName })
}

interface TaskNameIconProps extends FileIconOptions {
  readonly file: FileIconRecord
  readonly customIconPath?: string
  readonly className?: string
}

export function TaskNameIcon({ file, customIconPath, className, ...options }: TaskNameIconProps) {
  const picture = customIconPath || getFileIcon(file, { ignoreThumbnail: true, ...options })
  return (
    <span className={clsx('task-name-icon', className)} style={{ backgroundImage: `url("${picture}")` }} />
  )
}
