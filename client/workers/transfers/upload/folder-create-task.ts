import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskSource } from '../base-task.ts'
import { FileTask, type TaskContext } from '../file-task.ts'
import type { StoredTask } from '../task-database.ts'
import { createCloudDir } from './upload-api.ts'

/**
 * Creates an empty folder within an uploaded folder. After an interruption, the task simply sends its request again. If
 * the drive already has the folder, the request changes nothing.
 */
export class FolderCreateTask extends FileTask {
  readonly dirFid: string
  readonly relativePath: string

  constructor(record: TaskSource, context: TaskContext) {
    super({ ...record, failTimes: 0, costTime: 0 }, context, 'upload')
    this.nodeType = ETaskNodeType.FOLDER
    this.taskType = ETaskType.UPLOAD
    this.dirFid = record['dirFid'] || '0'
    this.relativePath = record['relativePath'] || ''
  }

  async init(): Promise<void> {
    const signal = this.startRun()
    this.setStatus(ETaskStatus.INIT)
    const { dirFid, relativePath } = this
    const [error, reply] = await createCloudDir({ dirFid, dirPath: relativePath, signal })
    if (signal.aborted) return
    if (error) return this.errorTask(error)
    this.fid = reply.data.fid
    this.finishTask()
  }

  async running(): Promise<void> {}

  resume(): void {
    this.setStatus(ETaskStatus.NEW)
  }

  async remove(): Promise<void> {
    this.setStatus(ETaskStatus.CANCEL)
    this.cancel()
  }

  override serialize(): StoredTask {
    const { dirFid, relativePath } = this
    return { ...super.serialize(), dirFid, relativePath }
  }
}
