import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { ETaskNodeType } from '#shared/enumeration.ts'
import type { TransferCommands } from '#shared/transfers/commands.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { BaseManager } from '../base-manager.ts'
import type { BaseTask } from '../base-task.ts'
import type { TaskContext } from '../file-task.ts'
import type { StoredTask } from '../task-database.ts'
import { UploadDirTask } from './upload-dir-task.ts'
import { UploadFileTask } from './upload-file-task.ts'

export class UploadManager extends BaseManager {
  constructor(context: TaskContext) {
    super('upload', context)
  }

  protected buildTask(record: StoredTask): BaseTask | undefined {
    if (record['nodeType'] === ETaskNodeType.DIR) return new UploadDirTask(record, this.context)
    if (record['nodeType'] === ETaskNodeType.FILE) return new UploadFileTask(record, this.context)
    return undefined
  }

  /** Paths that can't be read make no task. */
  async create({
    dirFid,
    paths,
    source = 'upload_click',
    winSource = '',
  }: Parameters<TransferCommands['createUploads']>[0]): Promise<TaskRecord[]> {
    const tasks: BaseTask[] = []
    const states = await Promise.all(paths.map(path => stat(path).catch(error => error as Error)))
    for (const [index, path] of paths.entries()) {
      const state = states[index]!
      if (state instanceof Error) console.error('[upload] this path makes no task', path, state)
      else {
        const { size, mtimeMs, ctimeMs, birthtimeMs } = state
        const base = { name: basename(path), path, dirFid, logParams: { source, win_source: winSource } }
        if (state.isFile()) {
          tasks.push(new UploadFileTask({ ...base, size, mtimeMs, ctimeMs, birthtimeMs }, this.context))
        } else if (state.isDirectory()) {
          tasks.push(new UploadDirTask(base, this.context))
        }
      }
    }
    await this.addTasks(tasks)
    return tasks.map(task => task.toRecord())
  }
}
