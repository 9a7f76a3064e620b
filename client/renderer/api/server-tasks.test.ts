import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests, type Write } from '#shared/request/index.ts'
import { pollAsyncTask, SingleWrites, type TaskReply, wrapWithAsyncTask } from './server-tasks.ts'

type Answer = { status: number } | { code: number } | 'lost' | 'bad gateway' | 'page of a proxy'

let answers: Answer[]
/**
 * The requests for the task's status. `at` is the time in ms since the start of the test, `index` the `retry_index`.
 */
let polls: [at: number, index: string][]

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  polls = []
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url }) {
        const query = new URL(url).searchParams
        expect(query.get('task_id')).toBe('t1')
        polls.push([Date.now(), query.get('retry_index')!])
        const answer = answers.shift()!
        if (answer === 'lost') throw Object.assign(new Error('reset'), { code: 'ECONNRESET' })
        const status = answer === 'bad gateway' ? 502 : 200
        const reply =
          typeof answer === 'string'
            ? '<h1>Sorry</h1>'
            : JSON.stringify('code' in answer ? { ...answer, message: 'no' } : { code: 0, data: answer })
        return { status, headers: {}, body: new TextEncoder().encode(reply) }
      },
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** The parts of the result that callers use. */
async function settle(work: Promise<any>): Promise<unknown> {
  const end = work.then(
    reply => ({ done: reply.data.status ?? reply.data }),
    error => ({ failed: error.data?.status ?? error.code }),
  )
  await vi.runAllTimersAsync()
  return end
}

it('asks for the status until the task has finished or failed', async () => {
  answers = [{ status: 1 }, { status: 4 }, { status: 2 }]
  expect(await settle(pollAsyncTask('t1', 300))).toEqual({ done: 2 })
  expect(polls).toEqual([
    [300, '0'],
    [600, '1'],
    [900, '2'],
  ])
  answers = [{ status: 3 }]
  expect(await settle(pollAsyncTask('t1'))).toEqual({ done: 3 })
  expect(polls.at(-1)).toEqual([1900, '0'])
})

it.each([0, null, 'soon', 1e12])(
  'keeps a sensible pause between requests if the service asks for a pause of %j',
  async gap => {
    answers = [{ status: 1 }, { status: 2 }]
    await settle(pollAsyncTask('t1', gap as number))
    expect(polls.map(([at]) => at)).toEqual(gap === 1e12 ? [60_000, 120_000] : [1000, 2000])
  },
)

it('reports each answer, and can stop waiting when the task is paused', async () => {
  const heard: unknown[] = []
  const onAnswer = (reply: TaskReply) => heard.push(reply.data.status)
  answers = [{ status: 0 }, 'lost', { status: 1 }, { status: 4 }, { status: 2 }]
  expect(await settle(pollAsyncTask('t1', 500, { onAnswer, endsWhenPaused: true }))).toEqual({ done: 4 })
  expect(heard).toEqual([0, 1, 4])
})

it('reports nothing more after the caller has aborted', async () => {
  const wait = new AbortController()
  const onAnswer = vi.fn(() => wait.abort(Object.assign(new Error('signed out'), { code: 'GONE' })))
  answers = [{ status: 1 }, { status: 2 }]
  expect(await settle(pollAsyncTask('t1', 500, { onAnswer, signal: wait.signal }))).toEqual({
    failed: 'GONE',
  })
  expect(onAnswer).toHaveBeenCalledOnce()
  expect(polls).toHaveLength(1)
})

it('repeats failed requests after longer and longer pauses, and gives up after ten in a row', async () => {
  answers = ['lost', 'bad gateway', 'page of a proxy', { status: 1 }, { status: 2 }]
  expect(await settle(pollAsyncTask('t1'))).toEqual({ done: 2 })
  expect(polls.map(([at]) => at)).toEqual([1000, 3000, 7000, 15_000, 16_000])

  polls = []
  answers = Array(11).fill('lost')
  expect(await settle(pollAsyncTask('t1'))).toEqual({ failed: 'NET_ERROR' })
  expect(polls).toHaveLength(10)
  expect(polls[9]![0] - polls[8]![0]).toBe(30_000)

  answers = [{ code: 14004 }, { status: 2 }]
  expect(await settle(pollAsyncTask('t1'))).toEqual({ failed: 14004 })
})

it('neither resolves nor rejects if the session has ended', async () => {
  answers = [{ status: 1 }, { code: 31001 }]
  const settled = vi.fn()
  pollAsyncTask('t1').then(settled, settled)
  await vi.runAllTimersAsync()
  expect(polls).toHaveLength(2)
  expect(settled).not.toHaveBeenCalled()
})

it.each([
  { first: { finish: true }, later: [], end: { done: { finish: true } } },
  { first: { task_id: 't1' }, later: [{ status: 2 }], end: { done: 2 } },
  { first: { task_id: 't1' }, later: [{ status: 3 }], end: { failed: 3 } },
])(
  'an operation whose first answer is $first, followed by $later, ends with $end',
  async ({ first, later, end }) => {
    answers = [...later]
    expect(await settle(wrapWithAsyncTask(async () => ({ data: first, metadata: {} })))).toEqual(end)
    expect(polls).toHaveLength(later.length)
  },
)

it('keeps the request id of a change until the service answers, even if the user tries again', async () => {
  const writes = new SingleWrites()
  const lost = { code: 'NET_ERROR' }
  const sent: Write[] = []
  const write = (wish: string, ...outcomes: unknown[]) =>
    settle(
      writes.run({ wish }, async write => {
        sent.push(write)
        const outcome = outcomes.shift()
        if (outcome) throw outcome
        return { data: 'done' }
      }),
    )
  expect(await write('a', lost, lost)).toEqual({ failed: 'NET_ERROR' })
  expect(await write('a')).toEqual({ done: 'done' })
  expect(await write('a', { code: 41003 })).toEqual({ failed: 41003 })
  expect(await write('b')).toEqual({ done: 'done' })
  expect(sent.map(write => sent.indexOf(write))).toEqual([0, 0, 0, 3, 4])
  expect(await Promise.all([write('a'), write('a')])).toEqual([{ done: 'done' }, { done: 'done' }])
  expect(sent).toHaveLength(6)
})
