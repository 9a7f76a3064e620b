import { clsx } from 'clsx'
import type { ETaskNodeType, ETaskType } from '#shared/enumeration.ts'
import { getItemTypeKey } from '#shared/file-types/type-key.ts'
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

/** The icon for the file or folder that a task transfers. */
export function getTaskIcon({ fileName, ...kind }: TaskKind): string {
  return getIconByType({ fileType: getItemTypeKey({ task: { ...kind, name: fileName } }), fileName })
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
