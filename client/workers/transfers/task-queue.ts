import { ETaskStatus } from '#shared/enumeration.ts'
import type { BaseTask } from './base-task.ts'
import { toBizError } from './file-task.ts'

interface QueueLimits {
  readonly maxInitQueue: number
  readonly maxRunningQueue: number
  /** No small one comes here, so none needs a place. */
  readonly isForLarge?: boolean
}

/** In bytes, of all together. So little goes out in no time: such tasks don't work, they wait for answers. */
const SHORT = 1024 ** 2
/** Tasks that only wait give their places free. Not all of them: while a service hangs, they would pile up. */
const MOST_WAITING = { init: 12, running: 48 }
/** So many large files in a row don't keep small ones behind them from getting ready. */
const MOST_READY = 30
/** In bytes. Those that are on their way wait while it looks. */
const MOST_AHEAD = 1024 ** 2

/**
 * Moves tasks through four stages and bounds how many are in two of them. A task's own status tells its stage, so that
 * one that ends, fails or is paused just drops out. The owner calls `update` whenever a task has left its stage.
 */
export class TaskQueue {
  queue: BaseTask[] = []
  initQueue: BaseTask[] = []
  readyQueue: BaseTask[] = []
  runningQueue: BaseTask[] = []
  readonly maxInitQueue: number
  readonly maxRunningQueue: number
  private readonly isForLarge: boolean

  constructor(limits: QueueLimits = { maxInitQueue: 3, maxRunningQueue: 3 }) {
    this.maxInitQueue = limits.maxInitQueue
    this.maxRunningQueue = limits.maxRunningQueue
    this.isForLarge = limits.isForLarge ?? false
  }

  needReplenishQueue(): boolean {
    return this.queue.length <= this.maxInitQueue
  }

  queueTask(task: BaseTask): void {
    this.queue.push(task)
  }

  initTask(task: BaseTask): void {
    endWithFault(task, task.init())
    this.initQueue.push(task)
  }

  /** The next that still waits. Only what is taken is looked at: thousands may wait here. */
  shift(): BaseTask | undefined {
    const at = this.queue.findIndex(({ status }) => status === ETaskStatus.NEW)
    // In one go: taken out one by one, a hundred thousand paused ones take seconds.
    const passed = this.queue.splice(0, at < 0 ? this.queue.length : at + 1)
    return at < 0 ? undefined : passed[at]
  }

  /** Starts what may run, and tells how many tasks may now begin to initialise. */
  update(): number {
    const initialised = this.initQueue.filter(task => task.status === ETaskStatus.READY)
    this.initQueue = this.initQueue.filter(task => task.status === ETaskStatus.INIT)
    this.readyQueue = [...this.readyQueue, ...initialised].filter(task => task.status === ETaskStatus.READY)
    this.runningQueue = this.runningQueue.filter(task => task.status === ETaskStatus.RUNNING)
    const waiting = countWaiting(this.runningQueue, MOST_WAITING.running)
    for (let free = this.maxRunningQueue - this.runningQueue.length + waiting; free > 0; free--) {
      const task = this.takeReady()
      if (!task) break
      endWithFault(task, task.running())
      this.runningQueue.push(task)
    }
    this.lookAhead()
    const ready = this.isForLarge ? this.readyQueue : this.readyQueue.filter(isSmall)
    if (ready.length > 3 * this.maxRunningQueue || this.readyQueue.length > MOST_READY) return 0
    return this.maxInitQueue - this.initQueue.length + countWaiting(this.initQueue, MOST_WAITING.init)
  }

  /** Large files leave one place to small ones, as long as some wait: behind them it would be hours. */
  private takeReady(): BaseTask | undefined {
    const large = this.runningQueue.filter(task => !isSmall(task)).length
    if (this.isForLarge || large < this.maxRunningQueue - 1) return this.readyQueue.shift()
    const at = this.readyQueue.findIndex(isSmall)
    if (at >= 0) return this.readyQueue.splice(at, 1)[0]
    // The next ones may be small. Behind more large ones than that, it would be a long time until one comes.
    const moreCome = this.initQueue.length > 0 || this.queue.some(({ status }) => status === ETaskStatus.NEW)
    return moreCome && this.readyQueue.length <= MOST_READY ? undefined : this.readyQueue.shift()
  }

  /** At all that a folder has queued at once: each message to a thread costs more than a small file. */
  private lookAhead(): void {
    let bytes = 0
    for (const [at, task] of this.queue.slice(0, 4 * this.maxInitQueue).entries()) {
      if (at >= this.maxInitQueue && bytes + task.size > MOST_AHEAD) break
      if (task.status === ETaskStatus.NEW) task.lookAhead()
      bytes += task.size
    }
  }

  cleanUp(): void {
    this.queue = []
    this.initQueue = []
    this.readyQueue = []
    this.runningQueue = []
  }
}

function isSmall({ bigFile }: BaseTask): boolean {
  return !bigFile
}

function countWaiting(tasks: readonly BaseTask[], most: number): number {
  let bytes = 0
  let waiting = 0
  for (const { isSent, size } of tasks) {
    // Of some, nobody knows the size yet.
    const isShort = size > 0 && bytes + size < SHORT
    if (isShort && !isSent) bytes += size
    if (isSent || isShort) waiting++
  }
  return Math.min(waiting, most)
}

/** What nobody expected ends this task, not the engine with all others. One that was paused or removed stays so. */
export function endWithFault(task: BaseTask, work: Promise<void>): void {
  work.catch(error => {
    if (task.isOvered()) console.error('[transfers] a task failed after its end', error)
    else task.errorTask(toBizError(error))
  })
}
