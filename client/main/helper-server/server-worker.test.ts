import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { helperAnswers } from './helper-answers.ts'
import { ServerWorker, type ServerWorkerOptions } from './server-worker.ts'

const folder = mkdtempSync(join(tmpdir(), 'helper-'))
let worker: ServerWorker
afterEach(() => worker?.kill())
afterAll(() => rmSync(folder, { recursive: true }))

function start(script?: string, answers: ServerWorkerOptions['answers'] = {}) {
  const sent: [string, unknown][] = []
  const file = script && join(folder, 'child.mjs')
  if (file) writeFileSync(file, script)
  worker = new ServerWorker({
    answers,
    broadcast: (channel, payload) => sent.push([channel, payload]),
    ...(file && { script: file }),
  })
  worker.init(0)
  return sent
}

it('starts the helper server, asks the windows to report how long the start took, and ends the server', async () => {
  const sent = start()
  await vi.waitFor(() => expect(worker.performanceInfo().cpStartTime).toBeGreaterThan(0))
  await vi.waitFor(() => expect(sent).toEqual([['server-worker:reportPerf', undefined]]))
  expect(worker.performanceInfo()).toMatchObject({ initFinsh: true, listenCount: 0, errors: [] })
  await worker.kill()
})

it('makes the client send a report about the start of the helper process, even if that process hangs before its first message', async () => {
  const sent = start('setInterval(() => {}, 1000)')
  await vi.waitFor(() => expect(sent).toEqual([['server-worker:reportPerf', undefined]]))
  expect(worker.performanceInfo()).toMatchObject({ initFinsh: true, cpStartTime: undefined })
})

it('does not count a helper as started when it ends before its first message', async () => {
  const sent = start('process.exit(9)')
  const ended = new Promise(done => worker.on('ended', done))
  expect(await ended).toEqual({ exitCode: 9, signal: null })
  await new Promise(done => setTimeout(done, 3100))
  expect(worker.performanceInfo().initFinsh).toBe(false)
  expect(sent).toEqual([])
})

it('answers requests of the helper process, and stores errors of that process until a window asks for them', async () => {
  const sent = start(
    `const ask = name => process.send({ type: 'bridge', data: { name, params: { x: 1 }, timestamp: 7 } })
    process.on('message', message => process.send({ type: 'error', data: message }))
    ask('known'); ask('constructor'); ask(undefined)`,
    { known: ({ x }) => ({ x: x + 1 }) },
  )
  const heard: string[] = []
  await vi.waitFor(() => {
    heard.push(...worker.performanceInfo().errors.map(error => error.message))
    expect(heard.map(text => JSON.parse(text)).sort((a, b) => a.type.localeCompare(b.type))).toEqual([
      { type: 'APP_INFO', data: { version: expect.any(String) } },
      { type: 'BRIDGE', data: { name: 'known', code: 'succ', message: '', data: { x: 2 }, originTs: 7 } },
      { type: 'BRIDGE', data: { name: 'constructor', code: 'succ', message: '', data: {}, originTs: 7 } },
    ])
  })
  worker.performanceInfo(true)
  worker.send({ type: 'APP_INFO', data: { version: '2' } })
  await vi.waitFor(() =>
    expect(sent).toContainEqual(['server-worker:error', expect.objectContaining({ type: 'server' })]),
  )
})

it('kills a helper within four seconds if it ignores the request to end', async () => {
  start(`process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)
    process.send({ type: 'performance', data: { name: 'start', timestamp: Date.now() } })`)
  await vi.waitFor(() => expect(worker.performanceInfo().cpStartTime).toBeGreaterThan(0))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const ended = worker.kill()
  await vi.advanceTimersByTimeAsync(4000)
  vi.useRealTimers()
  await ended
})

it.each([
  {
    why: 'gives the helper the token of the signed-in user',
    params: { uid: '7', needPus: true },
    isSameUser: true,
    pus: 'secret',
  },
  { why: 'gives the helper no token unless it asks for one', params: { uid: 7 }, isSameUser: true, pus: '' },
  {
    why: 'gives the helper no token of another user',
    params: { uid: '8', needPus: true },
    isSameUser: false,
    pus: '',
  },
  { why: 'gives the helper no token when it names no user', params: undefined, isSameUser: false, pus: '' },
])('when the helper asks who is signed in, the client $why', async ({ params, isSameUser, pus }) => {
  const loginStatus = { login: true, uid: { value: '7' }, pus: { value: 'secret' } }
  const answers = helperAnswers({ applicationManager: { loginStatus }, windowManager: {} } as any)
  expect(await answers['app.userinfo']!(params)).toEqual({ isLogin: true, isSameUser, pus })
})
