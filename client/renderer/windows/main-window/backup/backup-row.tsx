import { clsx } from 'clsx'
import { memo, type ReactNode, useEffect } from 'react'
import { BACKUP_FILE_CAPACITY_CODE, BackupTypeConfig } from '#shared/backup/kinds.ts'
import { BackupModeText } from '#shared/backup/preference.ts'
import { backupTabSecond } from '#shared/backup/trackers.ts'
import { ETaskStatus } from '#shared/enumeration.ts'
import { formatSize } from '#shared/formats/numbers.ts'
import { spelledName } from '#shared/formats/texts.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { TaskNameIcon } from '../../../controls/files/task-icon.tsx'
import { getIconPicture } from '../../../icons/pictures.ts'
import { Glyph } from '../../../pictures/glyph.tsx'
import type { GlyphName } from '../../../pictures/pictures.ts'
import { getBackupStatusText, getLeftOutText, isFolderRow } from './backup-texts.ts'

export interface BackupRowActions {
  /** If the row is a folder, shows the files in it. If the row is a file, opens its copy in the drive. */
  onOpen(task: TaskRecord): void
  onPause(task: TaskRecord): void
  onResume(task: TaskRecord): void
  onRemove(task: TaskRecord): void
  onReason(task: TaskRecord): void
  onLocalFolder(task: TaskRecord): void
  onCloudFolder(task: TaskRecord): void
}

interface BackupRowProps {
  readonly task: TaskRecord
  readonly actions: BackupRowActions
}

const { NEW, INIT, READY, RUNNING, PAUSE, CANCEL, FINISH, ERROR } = ETaskStatus

const BADGES: Readonly<Record<ETaskStatus, string>> = {
  [NEW]: 'working',
  [INIT]: 'working',
  [READY]: 'working',
  [RUNNING]: 'working',
  [PAUSE]: 'paused',
  [ERROR]: 'failed',
  [FINISH]: 'finished',
  [CANCEL]: 'icon-hide',
}
const STATUS_CLASSES: Partial<Readonly<Record<ETaskStatus, string>>> = {
  [INIT]: 'pre',
  [RUNNING]: 'running',
  [PAUSE]: 'pause',
  [ERROR]: 'error',
}

export const BackupTaskItem = memo(function BackupTaskItem({ task, actions }: BackupRowProps) {
  const { name, status, size } = task
  const isFolder = isFolderRow(task)
  const icon = isFolder ? getIconPicture(BackupTypeConfig[task.backupType].fileIcon) : undefined
  return (
    <div className="task-item backup-item" data-task-id={task.id}>
      <div className="task-front">
        <button type="button" className="task-open cursor-pointer" onClick={() => actions.onOpen(task)}>
          <TaskNameIcon file={{ file_name: name }} {...(icon && { customIconPath: icon })} />
          <span className={clsx('backup-status-icon', BADGES[status])} />
          <span className="task-name-text" title={spelledName(name)}>
            {spelledName(name)}
          </span>
        </button>
        {isFolder ? (
          <div className="backup-mode">{BackupModeText[task.backupMode]}</div>
        ) : (
          <div className="task-size-wrap">
            <span className="task-size">{formatSize(size)}</span>
          </div>
        )}
        <ItemStatusStr task={task} actions={actions} />
        <ItemOP task={task} actions={actions} />
      </div>
    </div>
  )
})

function ItemStatusStr({ task, actions }: BackupRowProps) {
  const { status, errorInfo } = task
  const isFolder = isFolderRow(task)
  const text = getBackupStatusText(task)
  const reason = !isFolder && status === ERROR ? errorInfo?.tips : undefined
  useEffect(() => {
    if (reason) backupTabSecond.taskListErrorReasonExposure({ error_reason: reason })
  }, [reason])
  const hover: Partial<Readonly<Record<ETaskStatus, ReactNode>>> = {
    [RUNNING]: <HoverAction glyph="pause" text="暂停备份" onClick={() => actions.onPause(task)} />,
    [PAUSE]: <HoverAction glyph="resume" text="开启备份" onClick={() => actions.onResume(task)} />,
    [ERROR]: (
      <>
        <HoverAction glyph="retry" text="重试备份" onClick={() => actions.onResume(task)} />
        {isFolder && task.counts.error > 0 && (
          <>
            <span className="hover-btn-wrap-line" />
            <button type="button" className="hover-btn-right" onClick={() => actions.onReason(task)}>
              查看失败原因
            </button>
          </>
        )}
      </>
    ),
  }
  return (
    <div
      className={clsx('task-status', STATUS_CLASSES[status])}
      title={`${text}\n${getLeftOutText(task)}`.trim()}
    >
      <span className="task-status-text">{text}</span>
      {hover[status] && <div className="hover-btn-wrap">{hover[status]}</div>}
    </div>
  )
}

interface HoverActionProps {
  readonly glyph: GlyphName
  readonly text: string
  readonly onClick: () => void
}

function HoverAction({ glyph, text, onClick }: HoverActionProps) {
  return (
    <button type="button" className="hover-btn-left" onClick={onClick}>
      <Glyph name={glyph} />
      {text}
    </button>
  )
}

function ItemOP({ task, actions }: BackupRowProps) {
  const { status, errorInfo } = task
  const isFolder = isFolderRow(task)
  const isPlaced = isFolder || status === FINISH
  // The row for office documents can't open its folder, since they lie in many folders of this computer.
  const isHere = isPlaced && !(isFolder && task.backupType === 'office')
  const canRetry = (status === ERROR || status === CANCEL) && errorInfo?.code !== BACKUP_FILE_CAPACITY_CODE
  const button = (className: string, text: string, action: (task: TaskRecord) => void) => (
    <button type="button" className={className} aria-label={text} onClick={() => action(task)} />
  )
  return (
    <div className="task-op">
      {isHere && button('task-op-folder task-op-local-folder', '打开本地文件位置', actions.onLocalFolder)}
      {isPlaced && button('task-op-folder', '打开网盘文件目录', actions.onCloudFolder)}
      {!isFolder && canRetry && button('task-op-refresh', '重试备份', actions.onResume)}
      {(isFolder || status === ERROR) && button('task-op-trash backup-trash', '关闭备份', actions.onRemove)}
    </div>
  )
}
