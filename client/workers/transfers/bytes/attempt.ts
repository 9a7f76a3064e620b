import { BizError } from '#shared/errors/biz-error.ts'
import type { OrderTable } from './orders.ts'
import type { ThreadPool } from './thread-pool.ts'
import { cancelled } from './transfer-errors.ts'
import type { Attempt } from './types.ts'

/** The same error for all ended attempts, since creating errors takes time. */
const ENDED = cancelled()

/**
 * Lets threads work for one attempt of a transfer. When the attempt has ended, everything that still runs for it is
 * stopped.
 */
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

interface RunOptions<Event> {
  /** An attempt consists of several pieces of work. This signal stops only one of them, and the attempt continues. */
  readonly signal?: AbortSignal
  readonly onEvent?: (event: Event) => void
}

/**
 * Starts an attempt of a transfer. Each of the signals can end it. There is no combined signal, since creating it would
 * take longer than sending a small file.
 */
export function startAttempt<T>(
  signals: readonly AbortSignal[],
  work: (scope: AttemptScope) => Promise<T>,
): Attempt<T> {
  const scope = new AttemptScope()
  let abort = () => {}
  const outcome = new Promise<T>((resolve, reject) => {
    abort = () => reject(cancelled())
    if (signals.some(({ aborted }) => aborted)) return abort()
    for (const signal of signals) signal.addEventListener('abort', abort)
    work(scope).then(resolve, reject)
  }).then(
    (value): [null, T] => [null, value],
    (error): [BizError] => [error instanceof BizError ? error : new BizError({}, error)],
  )
  const closed = outcome.then(() => {
    for (const signal of signals) signal.removeEventListener('abort', abort)
    return scope.close()
  })
  return { outcome, closed }
}
