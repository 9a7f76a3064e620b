import { ETaskStatus } from '#shared/enumeration.ts'
import type { BizError } from '#shared/errors/biz-error.ts'
import type { TaskRecord, TransferKind } from '#shared/transfers/records.ts'
import { OVER_STATUSES, WORKING_STATUSES } from '#shared/transfers/task-tables.ts'
import type { BaseTask } from './base-task.ts'
import { DirTask } from './dir-task.ts'
import type { TaskContext } from './file-task.ts'
import type { StoredTask } from './task-database.ts'
import { endWithFault, TaskQueue } from './task-queue.ts'
import { TransferSnapshots } from './transfer-snapshots.ts'
import type { Choice, WorkAtHand } from './work-at-hand.ts'

/** In one message. A page has to fetch those above 512 KB, and they would wait behind pictures that don't arrive. */
const MOST_TOLD = 400
/** A user may choose a hundred thousand files: their records are worked on in stretches, between other work. */
const STRETCH = 1000
const STANDING_STATUSES: readonly ETaskStatus[] = [ETaskStatus.NEW, ETaskStatus.PAUSE, ETaskStatus.CANCEL]

/** All uploads or all downloads of the user: one queue for them, and at most one folder task at work. */
export abstract class BaseManager {
  readonly kind: TransferKind
  readonly activeTasks = new Map<string, BaseTask>()
  readonly q = new TaskQueue()
  isRunning = false
  protected readonly context: TaskContext
  private dirTask: DirTask | undefined
  private readonly changed = new Set<BaseTask>()
  /** Their change can wait for those at work and those that have ended. */
  private readonly standing = new Set<BaseTask>()
  /** Nothing of them changed, but the page doesn't know them yet. */
  private readonly untold = new Set<BaseTask>()
  private removed: string[] = []
  /** To the task that was made then. */
  private restoredBack: number | undefined
  private stepPlanned = false
  private readonly snapshots: TransferSnapshots

  constructor(kind: TransferKind, context: TaskContext) {
    this.kind = kind
    this.context = context
    this.snapshots = new TransferSnapshots({
      kind,
      user: context.user,
      tasks: () => [...this.activeTasks.values()],
      running: () => {
        const started = [...this.q.runningQueue, ...(this.dirTask?.activeTasks.values() ?? [])]
        return started.filter(({ status }) => status === ETaskStatus.RUNNING)
      },
    })
  }

  protected abstract buildTask(record: StoredTask): BaseTask | undefined

  /**
   * Nothing starts by itself after a restart. Begins with the newest, which are shown first; false as long as there are
   * more to restore.
   */
  restoreTasks(): boolean {
    const found = this.context.database.tasks(this.kind, this.restoredBack, STRETCH)
    const records = found.filter(({ id }) => !this.activeTasks.has(id))
    this.restoredBack = Number(found.at(-1)?.['createTime'] ?? 0)
    for (const record of records) {
      const isOver = OVER_STATUSES.includes(record['status'] as ETaskStatus)
      const task = record['path']
        ? this.buildTask(isOver ? record : { ...record, status: ETaskStatus.PAUSE })
        : undefined
      if (!task) continue
      this.addTask(task)
      if (task instanceof DirTask && task.initStart) task.restoreChild()
    }
    if (found.length === STRETCH && records.length > 0) return false
    // They go on in the order in which they were made.
    const tasks = [...this.activeTasks.values()].reverse()
    this.activeTasks.clear()
    for (const task of tasks) this.activeTasks.set(task.id, task)
    return true
  }

  addTasks(tasks: readonly BaseTask[]): Promise<unknown> {
    const stored = tasks.map(task => this.context.database.putTask(this.kind, task.serialize()))
    for (const task of tasks) {
      this.addTask(task)
      this.resumeTask(task)
    }
    return Promise.all(stored)
  }

  /** Its record is stored. */
  protected addTask(task: BaseTask): void {
    this.activeTasks.set(task.id, task)
    this.untold.add(task)
    this.context.wake()
    task.on('update', () => this.mark(task))
    task.on('stage', () => this.planStep())
    task.on('transport:size', bytes => this.countBytes(task, bytes))
    task.on('child:finish', () => void this.snapshots.finishedTasks++)
    task.on('finish', () => {
      this.snapshots.finishedTasks++
      this.context.tell({ name: 'finish', tasks: [task.toRecord()] })
    })
    task.on('error', () => this.context.tell({ name: 'error', tasks: [task.toRecord()] }))
  }

  private mark(task: BaseTask): void {
    if (STANDING_STATUSES.includes(task.status)) this.standing.add(task)
    else this.changed.add(task)
    this.context.wake()
  }

  /** Nothing is at work, and everything has been told: the clock has nothing to do here. */
  isAtRest(): boolean {
    const { changed, standing, untold } = this
    return !this.isRunning && changed.size + standing.size + untold.size === 0
  }

  protected countBytes(_task: BaseTask, bytes: number): void {
    this.snapshots.countBytes(bytes)
  }

  /** The queue goes on as soon as a task leaves its stage; all changes of one turn make one step. */
  private planStep(): void {
    if (this.stepPlanned) return
    this.stepPlanned = true
    setImmediate(() => {
      this.stepPlanned = false
      this.step()
    })
  }

  private step(): void {
    if (this.dirTask) {
      // One that was paused and resumed in the same turn stands in the queue again.
      const waits = this.dirTask.status === ETaskStatus.NEW
      if (!waits) this.dirTask.updateQueue()
      if (!waits && !this.dirTask.isOvered()) return
      this.dirTask = undefined
    }
    for (let free = this.q.update(); free > 0; free--) {
      const task = this.q.shift()
      if (!task) return
      if (task instanceof DirTask) {
        // Until it is over, no further task begins; those at work go on.
        this.initDirTask(task)
        return
      }
      this.q.initTask(task)
    }
  }

  /** Whether this folder could work now: no other one does. */
  canStartDirTask(id?: string): boolean {
    return !this.dirTask || this.dirTask.id === id
  }

  private initDirTask(task: DirTask): void {
    this.dirTask = task
    endWithFault(task, task.init())
    this.planStep()
  }

  private resumeTask(task: BaseTask): void {
    task.resume()
    this.q.queueTask(task)
    this.planStep()
  }

  folder(id: string | undefined): DirTask | undefined {
    const task = id === undefined ? undefined : this.activeTasks.get(id)
    return task instanceof DirTask ? task : undefined
  }

  /** Outside of folders. What was meant for a folder that is gone meanwhile must not hit all others. */
  private chosen({ folder, ids }: Choice): BaseTask[] {
    if (folder !== undefined) return []
    return ids ? ids.flatMap(id => this.activeTasks.get(id) ?? []) : [...this.activeTasks.values()]
  }

  pause({ folder: folderId, ids }: Choice): void {
    const folder = this.folder(folderId)
    if (folder) {
      if (ids) for (const id of ids) folder.pauseOne(id)
      else if (WORKING_STATUSES.includes(folder.status)) folder.pause()
      this.planStep()
      return
    }
    for (const task of this.chosen({ folder: folderId, ids }))
      if (WORKING_STATUSES.includes(task.status)) task.pause()
  }

  resume({ folder: folderId, ids }: Choice): boolean {
    const folder = this.folder(folderId)
    if (!folder) {
      for (const task of this.chosen({ folder: folderId, ids })) {
        if (task.status === ETaskStatus.PAUSE || task.status === ETaskStatus.ERROR) this.resumeTask(task)
      }
      return true
    }
    if (!this.canStartDirTask(folder.id)) {
      console.log('不能同时触发多个文件夹任务')
      return false
    }
    if (!ids) {
      if (folder.isOvered()) this.resumeTask(folder)
      else {
        folder.resumeChildren()
        this.planStep()
      }
      return true
    }
    for (const id of ids) folder.resumeOne(id)
    if (this.dirTask !== folder) this.initDirTask(folder)
    this.planStep()
    return true
  }

  /** Those that have begun come first. */
  workAtHand(): WorkAtHand {
    const isWaiting = ({ status }: BaseTask) => Number(status === ETaskStatus.NEW)
    const tasks = [...this.activeTasks.values()]
      .filter(({ status }) => WORKING_STATUSES.includes(status))
      .sort((one, other) => isWaiting(one) - isWaiting(other))
    const resume: Choice[] = []
    const pause: Choice[] = []
    const whole: string[] = []
    for (const task of tasks) {
      const children = task instanceof DirTask ? [...task.activeTasks.values()] : []
      const [paused, working] = [true, false].map(isPaused =>
        children.filter(({ status }) => (status === ETaskStatus.PAUSE) === isPaused).map(({ id }) => id),
      ) as [string[], string[]]
      // Of this folder only some children had been resumed.
      if (task instanceof DirTask && !task.autoReplenish) resume.push({ folder: task.id, ids: working })
      else whole.push(task.id)
      if (paused.length > 0) pause.push({ folder: task.id, ids: paused })
    }
    return { resume: [...resume, { ids: whole }], pause }
  }

  goOn({ resume, pause }: WorkAtHand): void {
    for (const choice of resume) this.resume(choice)
    for (const choice of pause) this.pause(choice)
  }

  /** Only what still stands as failed. False while another folder is at work. */
  retryFailed(choice: { readonly folder?: string; readonly ids: readonly string[] }): boolean {
    const folder = this.folder(choice.folder)
    if (folder) return folder.status === ETaskStatus.PAUSE || this.resume(choice)
    return this.resume({
      ...choice,
      ids: choice.ids.filter(id => this.activeTasks.get(id)?.status === ETaskStatus.ERROR),
    })
  }

  async remove(
    { folder: folderId, ids }: Choice,
    from: 'running' | 'complete',
    removeLocal = false,
  ): Promise<void> {
    const folder = this.folder(folderId)
    if (folder) {
      if (ids) await Promise.all(ids.map(id => folder.removeOne(id, removeLocal)))
      else await folder.remove(from, removeLocal)
      return
    }
    const isShown = (task: BaseTask) => {
      const isFinished = task.status === ETaskStatus.FINISH
      if (from === 'running') return !isFinished
      return isFinished || (task instanceof DirTask && task.finishNum > 0)
    }
    const tasks = this.chosen({ folder: folderId, ids }).filter(task => ids || isShown(task))
    await Promise.all(tasks.map(task => task.remove(from, removeLocal)))
  }

  /** All that are at work fail for the same reason. */
  stop(reason: () => BizError): void {
    for (const task of this.activeTasks.values()) {
      if (!WORKING_STATUSES.includes(task.status)) continue
      task.pause()
      task.errorTask(reason())
    }
  }

  records(): TaskRecord[] {
    return [...this.activeTasks.values()].map(task => task.toRecord())
  }

  /** What a page shows first. All others follow like changes. */
  newestRecords(): TaskRecord[] {
    const tasks = [...this.activeTasks.values()].sort((one, other) => other.createTime - one.createTime)
    this.untold.clear()
    for (const task of tasks.slice(STRETCH)) this.untold.add(task)
    if (this.untold.size > 0) this.context.wake()
    return tasks
      .slice(0, STRETCH)
      .reverse()
      .map(task => task.toRecord())
  }

  /** The clock's part: measures, stores and tells what changed. */
  update(tick: { now: number; snippet: number }): void {
    this.dirTask?.calcSpeed(tick)
    for (const task of this.q.runningQueue) if (task.status === ETaskStatus.RUNNING) task.calcSpeed(tick)
    this.dirTask?.persistChildren()
    const { changed, standing, untold } = this
    if (changed.size + standing.size + untold.size === 0 && this.removed.length === 0) return
    const shown: TaskRecord[] = []
    for (const task of [...changed]) {
      changed.delete(task)
      this.settle(task, shown)
    }
    let room = STRETCH
    for (const task of standing) {
      if (--room < 0) break
      standing.delete(task)
      this.settle(task, shown)
    }
    for (const task of untold) {
      if (--room < 0) break
      untold.delete(task)
      if (this.activeTasks.has(task.id)) shown.push(task.toRecord())
    }
    this.updateRunningStatus()
    const { removed } = this
    this.removed = []
    const { kind, isRunning: running } = this
    this.context.tell({ name: 'tasks', kind, changed: shown.slice(0, MOST_TOLD), removed, running })
    for (let from = MOST_TOLD; from < shown.length; from += MOST_TOLD) {
      const changed = shown.slice(from, from + MOST_TOLD)
      this.context.tell({ name: 'tasks', kind, changed, removed: [], running })
    }
  }

  /** Stores what changed, and has it told. */
  private settle(task: BaseTask, shown: TaskRecord[]): void {
    if (task instanceof DirTask) task.updateStatus()
    if (task.status === ETaskStatus.CANCEL) {
      this.drop(task)
      return
    }
    void this.context.database.putTask(this.kind, task.serialize())
    task.needUpdate = false
    shown.push(task.toRecord())
  }

  private drop(task: BaseTask): void {
    this.activeTasks.delete(task.id)
    this.removed.push(task.id)
    void this.context.database.removeTask(task.id)
    task.destroy()
  }

  /** Pauses everything; the records stay. Resolves when no file is open any more. */
  async cleanTasks(): Promise<void> {
    this.pause({})
    for (const task of this.activeTasks.values()) if (task instanceof DirTask) task.stopListing()
    this.dirTask?.persistChildren()
    // What never began stands still after the next start, whatever is stored of it.
    for (const task of this.standing) {
      const isUntouched = !task.initStart && task.doneSize === 0 && task.status !== ETaskStatus.CANCEL
      if (isUntouched) this.standing.delete(task)
    }
    this.untold.clear()
    do this.update({ now: Date.now(), snippet: 0 })
    while (this.standing.size > 0)
    this.q.cleanUp()
    this.dirTask = undefined
    this.snapshots.close()
  }

  private updateRunningStatus(): void {
    const running = this.isWorking()
    if (running === this.isRunning) return
    this.isRunning = running
    if (running) this.snapshots.begin()
    else this.snapshots.end()
  }

  private isWorking(): boolean {
    for (const { status } of this.activeTasks.values()) if (WORKING_STATUSES.includes(status)) return true
    return false
  }
}
