import { BizError } from '#shared/errors/biz-error.ts'
import type { OrderTable } from './orders.ts'
import type { ThreadPool } from './thread-pool.ts'
import { cancelled } from './transfer-errors.ts'
import type { Attempt } from './types.ts'

/** Making one for each attempt takes longer than much of what an attempt does. */
const ENDED = cancelled()

/** Gives orders for one attempt. When the attempt has settled, all that still runs is stopped. */
export class AttemptScope {
  private readonly controller = new AbortController()
  private readonly open = new Set<Promise<unknown>>()

  get signal(): AbortSignal {
    return this.controller.signal
  }

  async run<Orders extends OrderTable<Orders>, Name extends keyof Orders & string>(
    pool: ThreadPool<Orders>,
    name: Name,
    args: Orders[Name]['args'],
    { signal = this.signal, onEvent }: RunOptions<Orders[Name]['event']> = {},
  ): Promise<Orders[Name]['result']> {
    const running = pool.run(name, args, signal, event => {
      if (!signal.aborted) onEvent?.(event)
    })
    this.open.add(running)
    try {
      return await running
    } finally {
      this.open.delete(running)
    }
  }

  async close(): Promise<void> {
    this.controller.abort(ENDED)
    while (this.open.size > 0) await Promise.allSettled(this.open)
  }
}

export interface RunOptions<Event> {
  /** Ends the order earlier than the attempt. */
  readonly signal?: AbortSignal
  readonly onEvent?: (event: Event) => void
}

export function startAttempt<T>(signal: AbortSignal, work: (scope: AttemptScope) => Promise<T>): Attempt<T> {
  const scope = new AttemptScope()
  const outcome = new Promise<T>((resolve, reject) => {
    const abort = () => reject(cancelled())
    if (signal.aborted) return abort()
    signal.addEventListener('abort', abort)
    work(scope)
      .then(resolve, reject)
      .finally(() => signal.removeEventListener('abort', abort))
  }).then(
    (value): [null, T] => [null, value],
    (error): [BizError] => [error instanceof BizError ? error : new BizError({}, error)],
  )
  return { outcome, closed: outcome.then(() => scope.close()) }
}
