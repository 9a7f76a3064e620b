// biome-ignore lint/style/noRestrictedImports: a real service answers here.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
// biome-ignore lint/style/noRestrictedImports: the type of the address of that service.
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { setClientVersion, setLocalEnvironment } from '../env-config.ts'
import { BizError, EErrorLevel } from '../errors/biz-error.ts'
import {
  configureRequests,
  driveRequest,
  type HttpPort,
  isOnline,
  panRequest,
  type RequestSettings,
  setCommonParams,
  tryDriveRequest,
} from './index.ts'

type Answer = (response: ServerResponse, request: IncomingMessage) => void

interface Seen {
  method: string
  path: string
  query: Record<string, string>
  headers: IncomingMessage['headers']
  body: string
}

const json =
  (record: unknown, status = 200): Answer =>
  response => {
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(record))
  }
const text =
  (body: string, status = 200): Answer =>
  response => {
    response.writeHead(status).end(body)
  }
const cut: Answer = response => {
  response.destroy()
}

/** The answers in their order. The last answer is repeated. */
let answers: Answer[] = []
let seen: Seen[] = []
let base = ''

const server = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const url = new URL(request.url!, 'http://a.test')
  const { method = '', headers } = request
  seen.push({ method, path: url.pathname, query: Object.fromEntries(url.searchParams), headers, body })
  const answer = answers.length > 1 ? answers.shift()! : answers[0]!
  answer(response, request)
})

const http: HttpPort = {
  async request({ url, method, headers, body, timeout, signal }) {
    const clock = AbortSignal.timeout(timeout)
    try {
      const init = { method, headers, body, signal: signal ? AbortSignal.any([signal, clock]) : clock }
      const response = await fetch(url, init as RequestInit)
      return {
        status: response.status,
        headers: Object.fromEntries(response.headers),
        body: new Uint8Array(await response.arrayBuffer()),
      }
    } catch (error: any) {
      throw Object.assign(new Error('no answer'), { code: error.cause?.code ?? error.name })
    }
  },
}

const configure = (more: Partial<RequestSettings> = {}) =>
  configureRequests({ http, platform: 'linux', isOnline: () => true, ...more })

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  setLocalEnvironment({ cloudDriveUrl: base, cloudPanUrl: base })
})
afterAll(() => void server.close())
beforeEach(() => {
  setClientVersion('9.8.7')
  seen = []
  configure()
})

const ok = { status: 200, code: 0, message: 'ok', data: { a: 1 } }

describe('requests to the drive service', () => {
  it('sends the common query parameters, the attempt number and the unchanged body', async () => {
    answers = [json(ok)]
    setCommonParams({ jorv: 'x+y=' })
    const reply = await driveRequest({
      url: `${base}/1/clouddrive/file?uc=1`,
      method: 'post',
      params: { ve: 'mine', fids: ['a', 'b'], none: undefined },
      headers: { 'X-U-Content-Encoding': 'wg', 'Content-Type': 'application/json' },
      data: 'c2VjcmV0',
    })
    expect(reply).toEqual(ok)
    expect(seen).toMatchObject([
      {
        method: 'POST',
        path: '/1/clouddrive/file',
        query: {
          uc: '1',
          pr: 'VemloBrowser',
          fr: 'pc',
          sys: 'linux',
          ve: '9.8.7',
          jorv: 'x+y=',
          fids: 'a,b',
        },
        headers: { 'x-biz-retry': '0', 'x-u-content-encoding': 'wg' },
        body: 'c2VjcmV0',
      },
    ])
    expect(seen[0]!.query).not.toHaveProperty('none')
  })

  const { Level1, Level2 } = EErrorLevel
  it.each([
    {
      why: 'an error code with HTTP 200',
      answer: json({ code: 32003 }),
      attempts: 3,
      name: 'DRIVE_ERROR_ONE',
      code: 32003,
      level: Level2,
      tips: '空间不足',
    },
    {
      why: 'a final error code with HTTP 400',
      answer: json({ code: 32003, status: 400 }, 400),
      attempts: 1,
      name: 'DRIVE_ERROR',
      code: 32003,
      level: Level1,
      tips: '空间不足',
    },
    {
      why: 'another error code with HTTP 400',
      answer: json({ code: 14004 }, 400),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 14004,
      level: Level1,
      tips: '任务不存在，试试新创建任务',
    },
    {
      why: 'an unknown error code',
      answer: json({ code: 99 }, 400),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 99,
      level: Level1,
      tips: '任务异常',
    },
    {
      why: 'HTTP 500 without JSON',
      answer: text('<html>', 500),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: '',
      level: Level1,
      tips: '任务异常',
    },
    {
      why: 'an empty answer',
      answer: text(''),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 'NULL_BODY',
      level: Level2,
      tips: '网络异常',
    },
    {
      why: "a gateway's web page instead of the answer",
      answer: text('<html>'),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 'UNEXPECT_TYPE',
      level: Level1,
      tips: '网络异常',
    },
    {
      why: 'JSON with thousands of nested arrays',
      answer: text(`{"code":0,"data":${'['.repeat(2000)}${']'.repeat(2000)}}`),
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 'UNEXPECT_TYPE',
      level: Level1,
      tips: '网络异常',
    },
    {
      why: 'a broken connection',
      answer: cut,
      attempts: 3,
      name: 'DRIVE_ERROR',
      code: 'NET_ERROR',
      level: Level1,
      tips: '网络异常',
    },
    {
      why: 'a demand to bind a phone number',
      answer: json({ code: 32011 }, 400),
      attempts: 3,
      name: 'REAL_NAME_ERROR',
      code: 32011,
      level: Level2,
      tips: '任务异常',
    },
  ])(
    'returns the right error for $why, after $attempts of 3 attempts',
    async ({ answer, attempts, why: _, ...expected }) => {
      const onNeedRealName = vi.fn()
      configure({ onNeedRealName })
      answers = [answer]
      const [error] = await tryDriveRequest({
        url: `${base}/x`,
        method: 'POST',
        data: { a: 1 },
        retry: 2,
        where: 'here',
      })
      expect(error).toBeInstanceOf(BizError)
      expect(error).toMatchObject({ ...expected, where: 'here' })
      expect(seen.map(request => request.headers['x-biz-retry'])).toEqual(['0', '1', '2'].slice(0, attempts))
      expect(onNeedRealName.mock.calls).toEqual(expected.code === 32011 ? [[`${base}/x`, { a: 1 }]] : [])
    },
  )

  it('sends the second attempt over another connection', async () => {
    const broken: HttpPort = {
      request: () => Promise.reject(Object.assign(new Error('x'), { code: 'ECONNRESET' })),
    }
    configure({ http: broken, fallback: http })
    answers = [text('plain')]
    expect(await driveRequest({ url: `${base}/x`, retry: 1, expectText: true })).toBe('plain')
  })

  it('does not repeat a failed request while the machine is offline', async () => {
    configure({ isOnline: () => false })
    answers = [cut]
    expect(await tryDriveRequest({ url: `${base}/x`, retry: 3 })).toMatchObject([{ code: 'NET_ERROR' }])
    expect(seen).toHaveLength(1)
  })

  it.each([
    ['https://drive.example', false],
    ['https://drive.localhost:8443', true],
  ])('whether %s can be reached without a network: %s', (cloudDriveUrl, isThere) => {
    vi.stubGlobal('navigator', { onLine: false })
    setLocalEnvironment({ cloudDriveUrl })
    configureRequests({ http, platform: 'linux' })
    expect(isOnline()).toBe(isThere)
    vi.unstubAllGlobals()
    setLocalEnvironment({ cloudDriveUrl: base, cloudPanUrl: base })
  })

  it('gives up after its time-out', async () => {
    answers = [() => {}]
    expect(await tryDriveRequest({ url: `${base}/x`, timeout: 30 })).toMatchObject([{ code: 'NET_ERROR' }])
  })

  it('never repeats a cancelled request, and marks its error as one to ignore', async () => {
    const controller = new AbortController()
    answers = [() => controller.abort()]
    const pair = await tryDriveRequest({ url: `${base}/x`, retry: 3, signal: controller.signal })
    expect(pair).toMatchObject([{ name: 'DRIVE_CANCEL', level: EErrorLevel.Level0 }])
    expect(seen).toHaveLength(1)
  })

  it('signs out only once when several requests of an ended session fail', async () => {
    let finish = () => {}
    const signOut = vi.fn(() => new Promise<void>(resolve => (finish = resolve)))
    configure({ onSessionEnded: signOut })
    let answerLast = () => {}
    answers = [
      json({ code: 31001 }, 401),
      json({ code: 31001 }),
      response => (answerLast = () => json({ code: 31001 }, 401)(response, response.req)),
      json({ code: 31001 }, 401),
    ]
    const url = `${base}/x`
    const late = [tryDriveRequest({ url }), tryDriveRequest({ url }), tryDriveRequest({ url })]
    expect(await Promise.all(late.slice(0, 2))).toMatchObject([
      [{ tips: '请重新登录' }],
      [{ tips: '请重新登录' }],
    ])
    await vi.waitFor(() => expect(seen).toHaveLength(3))
    finish()
    answerLast()
    await Promise.all(late)
    expect(signOut).toHaveBeenCalledTimes(1)
    await tryDriveRequest({ url })
    expect(signOut).toHaveBeenCalledTimes(2)
    finish()
  })
})

describe('requests to the account gateway', () => {
  const refused = { success: false, code: 'NO', msg: 'no', data: null }
  it.each([
    { why: 'returns a refusal as a normal reply', answer: json(refused), pair: [null, refused] },
    {
      why: 'fails when the answer is plain text',
      answer: text('hello'),
      pair: [{ code: 'UNEXPECT_TYPE', level: 1 }],
    },
    {
      why: 'fails when the QR code has expired',
      answer: json({ status: 50004002 }, 400),
      pair: [{ name: 'Qesk_ERROR', code: 50004002, status: 400, level: 1, tips: '二维码过期，请刷新' }],
    },
    {
      why: 'fails after an HTTP error without JSON',
      answer: text('', 502),
      pair: [{ status: 502, tips: '请求异常' }],
    },
    {
      why: 'fails when there is no answer',
      answer: cut,
      pair: [{ name: 'Qesk_ERROR', code: 'NET_ERROR', level: 1, tips: '网络异常，请稍后重试' }],
    },
  ])('a request to the account gateway $why', async ({ answer, pair }) => {
    answers = [answer]
    const result = await panRequest('/account/info', { params: { st: 's3cret' }, retry: 1 })
    expect(result).toMatchObject(pair)
    expect(seen[0]!.query).toMatchObject({ client: 'vemlo_desktop', pr: 'VemloBrowser', st: 's3cret' })
    if (result[0]) expect(result[0].stringify()).not.toContain('s3cret')
  })

  it('does not repeat a cancelled request', async () => {
    const controller = new AbortController()
    answers = [() => controller.abort()]
    const pair = await panRequest('/x', { retry: 3, signal: controller.signal })
    expect(pair).toMatchObject([{ name: 'DRIVE_CANCEL', code: 'CANCEL', level: 0 }])
    expect(seen).toHaveLength(1)
  })
})
