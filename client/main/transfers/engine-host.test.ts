import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import { expect, it, vi } from 'vitest'
import type { FromEngine, ToEngine } from '#shared/transfers/thread-messages.ts'

/** A thread that answers each command, and ends when the test says so. If `canStart` is false, it ends at once. */
class FakeThread extends EventEmitter {
  readonly stdout = new PassThrough()
  readonly stderr = new PassThrough()

  constructor() {
    super()
    threads.push(this)
  }

  postMessage(message: ToEngine): void {
    if (message.op !== 'call') return
    if (canStart) this.say({ op: 'answer', id: message.id, value: 'null' })
    else this.emit('exit')
  }

  say(message: FromEngine): void {
    this.emit('message', message)
  }
}

const threads: FakeThread[] = []
let canStart = true
const log = { log() {}, warn() {}, error() {} }
vi.doMock('node:worker_threads', () => ({ Worker: FakeThread }))
const { TransferEngineHost } = await import('./engine-host.ts')

const soon = () => new Promise(resolve => setImmediate(resolve))

it('ignores events and cookies from the engine of a user who has signed out', async () => {
  let uid = 'first'
  const [emit, receiveCookies] = [vi.fn(), vi.fn()]
  const host = new TransferEngineHost({
    start: async () => ({}) as never,
    getUid: () => uid,
    encrypt: text => text,
    openRows: () => undefined,
    receiveCookies,
    emit,
    log,
  })
  const speak = (thread: FakeThread | undefined) => {
    thread?.say({ op: 'event', event: '{"name":"sessionEnded"}' })
    thread?.say({ op: 'set-cookies', url: 'https://a.test', lines: ['__pus=1'] })
    return [emit.mock.calls.length, receiveCookies.mock.calls.length]
  }
  await host.call('join', undefined)
  expect(speak(threads[0])).toEqual([1, 1])
  const ended = host.stop()
  await soon()
  uid = 'second'
  const next = host.call('join', undefined)
  await soon()
  expect(speak(threads[0])).toEqual([1, 1])
  threads[0]!.emit('exit')
  await Promise.all([ended, next])
  expect(speak(threads[1])).toEqual([2, 2])
})

it('notifies the pages when a running engine ends, but not when an engine fails to start', async () => {
  const emit = vi.fn()
  const host = new TransferEngineHost({
    start: async () => ({}) as never,
    getUid: () => 'first',
    encrypt: text => text,
    openRows: () => undefined,
    emit,
    log,
  })
  await host.call('join', undefined)
  threads.at(-1)!.emit('exit')
  await soon()
  expect(emit).toHaveBeenCalledOnce()
  canStart = false
  await expect(host.call('join', undefined)).rejects.toMatchObject({ name: 'TRANSFER_ENDED' })
  await soon()
  expect(emit).toHaveBeenCalledOnce()
})

it('the next engine starts when the old engine has stored everything, but the client quits only after all threads end', async () => {
  canStart = true
  let uid = 'first'
  const host = new TransferEngineHost({
    start: async () => ({}) as never,
    getUid: () => uid,
    encrypt: text => text,
    openRows: () => undefined,
    emit() {},
    log,
  })
  await host.call('join', undefined)
  const thread = threads.at(-1)!
  const ended = host.stop()
  await soon()
  thread.say({ op: 'closed' })
  await ended
  uid = 'second'
  await host.call('join', undefined)
  const gone = vi.fn()
  void host.threadGone.then(gone)
  threads.at(-1)!.emit('exit')
  await soon()
  expect(gone).not.toHaveBeenCalled()
  thread.emit('exit')
  await soon()
  expect(gone).toHaveBeenCalled()
})
