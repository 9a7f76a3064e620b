import { ETaskNodeType, ETaskStatus } from '#shared/enumeration.ts'
import { BizError } from '#shared/errors/biz-error.ts'
import type { TransferEvent, TransferUser } from '#shared/transfers/commands.ts'
import type { TransferKind } from '#shared/transfers/records.ts'
import { BaseTask, type TaskSource } from './base-task.ts'
import { cancelled } from './bytes/transfer-errors.ts'
import type { Attempt, ByteThreads } from './bytes/types.ts'
import type { TaskDatabase } from './task-database.ts'
import type { TaskReporter } from './task-reports.ts'

/** What all tasks of an engine share. */
export interface TaskContext {
  readonly bytes: ByteThreads
  readonly database: TaskDatabase
  readonly reports: TaskReporter
  readonly user: TransferUser
  tell(event: TransferEvent): void
  /** There is something for the next tick of the clock, which may be standing still. */
  wake(): void
}

const CANCELLED = cancelled()

/** A task that moves one file. One run at a time: a new one, a pause and a removal end the one before. */
export abstract class FileTask extends BaseTask {
  protected readonly context: TaskContext
  protected readonly kind: TransferKind
  private run: AbortController | undefined
  private closed: Promise<unknown> = Promise.resolve()

  constructor(record: TaskSource, context: TaskContext, kind: TransferKind) {
    super(record, context.reports)
    this.context = context
    this.kind = kind
    this.nodeType = ETaskNodeType.FILE
  }

  pause(): void {
    this.setStatus(ETaskStatus.PAUSE)
    this.cancel()
  }

  cancel(): void {
    this.run?.abort(CANCELLED)
    this.run = undefined
  }

  /** No file of this task is open any more. */
  whenClosed(): Promise<unknown> {
    return this.closed
  }

  /** Whatever a former run still waits for, it no longer touches the task once its signal has fired. */
  protected startRun(): AbortSignal {
    this.cancel()
    this.run = new AbortController()
    return this.run.signal
  }

  /** Waits until the files of the attempt before are closed. Throws what made it fail. */
  protected async attempt<T>(signal: AbortSignal, start: () => Attempt<T>): Promise<T> {
    await this.closed
    if (signal.aborted) throw cancelled()
    const attempt = start()
    this.closed = attempt.closed
    const [error, value] = await attempt.outcome
    if (error) throw error
    return value as T
  }

  /** What an earlier attempt had sent but nobody stored comes again, and must not count twice. */
  protected countFromProgress(): void {
    this.doneSize = Math.round((this.size * this.progress) / 100)
  }

  /** Resolves when the record is on disk. */
  protected save(): Promise<void> {
    const { database } = this.context
    this.needUpdate = false
    return this.pid ? database.putChild(this.serialize()) : database.putTask(this.kind, this.serialize())
  }
}

export function isCancel(error: any): boolean {
  return error?.code === 'CANCEL' || error?.type === 'aborted' || error?.name === 'DRIVE_CANCEL'
}

/**
 * Nobody answered at the address of the storage whom the client trusts. One that was kept since an earlier start may
 * belong to another program by now.
 */
export function isUnanswered({ name, status }: BizError): boolean {
  return name.startsWith('QBS_ERROR') && !status
}

/** The engines' tables name the codes of what lies at the bottom. */
export function codeOf(error: BizError): unknown {
  return error.originErr?.code ?? error.code
}

export function toBizError(error: any): BizError {
  if (error instanceof BizError) return error
  return new BizError({ code: error?.code, message: error?.message }, error)
}
