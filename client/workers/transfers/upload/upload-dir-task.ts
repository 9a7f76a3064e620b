import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'
import type { TaskSource } from '../base-task.ts'
import { DirTask } from '../dir-task.ts'
import type { FileTask, TaskContext } from '../file-task.ts'
import type { StoredTask } from '../task-database.ts'
import { FolderCreateTask } from './folder-create-task.ts'
import { findDirFidByPath } from './upload-api.ts'
import { UploadFileTask } from './upload-file-task.ts'
import { type WalkNode, walkUploadDir } from './walk-upload-dir.ts'

const BATCH = 1000

/** A local folder with everything in it. */
export class UploadDirTask extends DirTask {
  readonly dirFid: string
  /** Folders still to be read; absent before the walk, empty after it. */
  leaveDirs: readonly string[] | undefined

  constructor(record: TaskSource, context: TaskContext) {
    super(record, context, 'upload')
    this.taskType = ETaskType.UPLOAD
    this.dirFid = record['dirFid'] || '0'
    this.leaveDirs = record['leaveDirs']
    this.on('finish', () => void this.initFid())
    this.on('error', () => void this.initFid())
  }

  protected createTask(record: TaskSource): FileTask {
    const given = { ...record, logParams: this.logParams }
    return record['nodeType'] === ETaskNodeType.FOLDER
      ? new FolderCreateTask(given, this.context)
      : new UploadFileTask(given, this.context)
  }

  protected async list(signal: AbortSignal): Promise<void> {
    try {
      await stat(this.path)
    } catch (error) {
      const where = `path:${this.path};`
      const about = { code: 'ENOENT:DIR', tips: '本地文件夹被移除', level: EErrorLevel.Level1, where }
      throw new BizError(about, error)
    }
    const walk = { minAmount: BATCH, leaveDirs: this.leaveDirs, signal }
    const { unreadable } = await walkUploadDir(this.path, walk, async ({ nodes, leaveDirs }) => {
      this.leaveDirs = leaveDirs
      await this.addChildren(nodes.map(node => this.toChild(node)))
    })
    const [first] = unreadable
    if (first) throw new BizError({ tips: '文件夹无法读取', level: EErrorLevel.Level1 }, first.error)
  }

  private toChild({ relativePath, isFile, size, mtimeMs, birthtimeMs }: WalkNode): StoredTask {
    const dirName = basename(this.path)
    return {
      id: crypto.randomUUID(),
      raw: true,
      status: ETaskStatus.NEW,
      name: basename(relativePath || dirName),
      path: join(this.path, relativePath),
      relativePath: relativePath ? `${dirName}/${relativePath}` : dirName,
      dirFid: this.dirFid,
      taskType: ETaskType.UPLOAD,
      nodeType: isFile ? ETaskNodeType.FILE : ETaskNodeType.FOLDER,
      size,
      ...(isFile && { mtimeMs, birthtimeMs }),
    }
  }

  protected endAddTasksLoop(): void {
    this.initFinish = true
    this.leaveDirs = []
  }

  /** The folder's id in the drive, which no step of the upload tells. */
  async initFid(): Promise<void> {
    if (this.fid || !this.name) return
    const [error, fid] = await findDirFidByPath(this.dirFid, this.name)
    if (error) console.log('[initFid] error:', error.message)
    if (!fid) return
    this.fid = fid
    this.needUpdate = true
  }

  override serialize(): StoredTask {
    const { dirFid, leaveDirs } = this
    return { ...super.serialize(), dirFid, leaveDirs }
  }
}
