import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import { formatSize } from '#shared/formats/numbers.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { TaskStatusText, TaskTypeName, WORKING_STATUSES } from '#shared/transfers/task-tables.ts'
import type { GlyphName } from '../../../pictures/pictures.ts'
import type { RootState } from '../../../store/index.ts'
import { getDisplaySpeed, getRemainingTime, isDownload } from '../transfers/rows/task-texts.ts'

/** How long a finished task is still told of. */
export const RECENT_MS = 5000
export const CARDS = 3

/** The tasks for the cards. The list has its newest first; cards that the user has taken away don't come back. */
export function recentlyFinished(
  completeTasks: readonly TaskRecord[],
  cancelled: ReadonlySet<string>,
  now = Date.now(),
): TaskRecord[] {
  const recent: TaskRecord[] = []
  for (const task of completeTasks) {
    // A folder stands in this list while its other files are on their way.
    if (task.status !== ETaskStatus.FINISH) continue
    if (now - (task.finishTime || task.updateTime) > RECENT_MS) break
    if (!cancelled.has(task.id)) recent.push(task)
    if (recent.length === CARDS) break
  }
  return recent
}

/** The first tasks, before all others those that run. Thousands may wait behind them. */
export function runningFirst(tasks: readonly TaskRecord[], count = CARDS): TaskRecord[] {
  const isRunning = ({ status }: TaskRecord) => status === ETaskStatus.RUNNING
  const first = tasks.filter(isRunning).slice(0, count)
  for (const task of tasks) {
    if (first.length === count) break
    if (!isRunning(task)) first.push(task)
  }
  return first
}

interface NoticeStatus {
  readonly statusStr: string
  readonly statusClassName: '' | 'preparing' | 'running' | 'error'
}

export function getNoticeStatusText(
  task: TaskRecord,
  showsRemainingTime: boolean,
  describe?: CardDeck['describe'],
): NoticeStatus {
  const { status, taskType, progress, errorInfo } = task
  const name = TaskTypeName[taskType]
  const told = (text: string, statusClassName: NoticeStatus['statusClassName'] = '') => ({
    statusStr: name ? `${name} - ${text}` : text,
    statusClassName,
  })
  if (describe && status !== ETaskStatus.FINISH) {
    const { statusStr, statusClassName } = describe(task)
    return told(statusStr, statusClassName)
  }
  switch (status) {
    case ETaskStatus.INIT:
      return told(TaskStatusText[status], 'preparing')
    case ETaskStatus.RUNNING: {
      if (taskType === ETaskType.UNZIP) return told(`云解压中... ${progress.toFixed(1)}%`)
      const figures = `${progress.toFixed(1)}% ${formatSize(getDisplaySpeed(task))}/s`
      if (!isDownload(task)) return told(`上传中... ${figures}`)
      return told(figures + (showsRemainingTime ? getRemainingTime(task) : ''), 'running')
    }
    case ETaskStatus.ERROR:
      return told(errorInfo?.tips || TaskStatusText[status], 'error')
    case ETaskStatus.FINISH:
      return told('已完成  100%')
    default:
      return told(TaskStatusText[status])
  }
}

export type CardCommand = 'open' | 'pause' | 'resume' | 'cancel' | 'forget'

interface CardButton {
  readonly command: CardCommand
  readonly className: string
  readonly glyph: GlyphName
  readonly text: string
}

/** Tasks of one kind among the cards. */
export interface CardDeck {
  /** Its class. */
  readonly name: string
  readonly tasksOf: (state: RootState) => {
    readonly tasks: readonly TaskRecord[]
    /** The newest first. */
    readonly completeTasks: readonly TaskRecord[]
  }
  readonly run: (command: CardCommand, task: TaskRecord) => unknown
  /** The user wants to see what is behind a card. */
  readonly open: (task: TaskRecord) => unknown
  /** How an unfinished one stands, where that is no matter of speed. */
  readonly describe?: (task: TaskRecord) => NoticeStatus
}

const PAUSE: CardButton = { command: 'pause', className: 'suspended', glyph: 'pause', text: '暂停任务' }
const RESUME: CardButton = { command: 'resume', className: 'start', glyph: 'resume', text: '开始任务' }
const RETRY: CardButton = { command: 'resume', className: 'refresh', glyph: 'retry', text: '重试' }
const OPEN: CardButton = { command: 'open', className: 'open', glyph: 'open-folder', text: '打开文件' }
const CANCEL: CardButton = { command: 'cancel', className: 'delete', glyph: 'cancel', text: '取消任务' }
const FORGET: CardButton = { command: 'forget', className: 'delete', glyph: 'recycle-bin', text: '删除记录' }

const CLOUD_TYPES: readonly ETaskType[] = [ETaskType.CLOUD, ETaskType.OFFLINE2]

export function noticeCardOperations({
  status,
  nodeType,
  taskType,
  dirFid,
}: TaskRecord): readonly CardButton[] {
  const isUnzip = nodeType === ETaskNodeType.UNZIP
  // The service can't be asked to pause what it does by itself.
  const canPause = !isUnzip && !CLOUD_TYPES.includes(taskType)
  if (WORKING_STATUSES.includes(status)) {
    if (canPause) return [PAUSE, CANCEL]
    return !isUnzip && dirFid ? [OPEN, CANCEL] : [CANCEL]
  }
  switch (status) {
    case ETaskStatus.PAUSE:
      return canPause ? [RESUME, CANCEL] : [CANCEL]
    case ETaskStatus.FINISH:
      return isUnzip ? [OPEN] : [OPEN, FORGET]
    default:
      return [RETRY, CANCEL]
  }
}
