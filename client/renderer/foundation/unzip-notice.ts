import { EServerTaskStatus, ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'

/** Progress of an online decompression, as the service pushes it. */
interface UnzipNotice {
  taskState: { status: number; progress?: string | number }
  taskInfo?: { taskId: string; title: string; size: number }
}

const STATUS: Readonly<Record<number, ETaskStatus>> = {
  [EServerTaskStatus.running]: ETaskStatus.RUNNING,
  [EServerTaskStatus.finish]: ETaskStatus.FINISH,
  [EServerTaskStatus.fail]: ETaskStatus.ERROR,
  [EServerTaskStatus.pause]: ETaskStatus.CANCEL,
}

/** A row of the transfer list. */
export interface UnzipRow {
  id: string
  name: string
  size: number
  progress: number
  status: number
  nodeType: ETaskNodeType
  taskType: ETaskType
  updateTime: number
}

/** Shows the decompression as a task in the transfer list. */
export function applyUnzipNotice(
  { taskState, taskInfo }: UnzipNotice,
  { unzipTasks }: { unzipTasks(rows: UnzipRow[]): void },
): void {
  if (!taskInfo) return
  const status = STATUS[taskState.status] ?? taskState.status
  const row = {
    id: taskInfo.taskId,
    name: taskInfo.title,
    size: taskInfo.size,
    progress: Number.parseFloat(String(taskState.progress ?? 0)) || 0,
    status,
    nodeType: ETaskNodeType.UNZIP,
    taskType: ETaskType.UNZIP,
    updateTime: status === ETaskStatus.FINISH ? Date.now() : 0,
  }
  unzipTasks([row])
}
