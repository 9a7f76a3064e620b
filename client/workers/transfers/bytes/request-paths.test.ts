import { expect, it } from 'vitest'
import type { HttpClient, ThreadClients } from '#shell/threads'
import { openRequestPaths } from './request-paths.ts'

type Answer = Awaited<ReturnType<HttpClient['stream']>>

const request = {
  where: 'test',
  method: 'PUT',
  url: 'https://storage.test/object?auth_key=SECRET',
  headers: { cookie: 'SECRET', authorization: 'SECRET', 'content-length': '5' },
}

function pathsOver(stream: () => Promise<Answer>) {
  const client = { stream } as unknown as HttpClient
  return openRequestPaths({ http: client, fallback: client, bytes: client } as unknown as ThreadClients)
}

function refuse(): Promise<Answer> {
  const headers = { 'set-cookie': 'SECRET', server: 'nginx' }
  return Promise.resolve({ status: 403, statusText: 'Forbidden', headers, cancel() {} } as unknown as Answer)
}

function breakOff(): Promise<Answer> {
  return Promise.reject(Object.assign(new Error('aborted by the other side'), { code: 'ABORTED' }))
}

it.each([
  { why: 'a refusal', stream: refuse, aborted: false, code: '403:Forbidden' },
  { why: 'a broken connection', stream: breakOff, aborted: false, code: 'ECONNRESET' },
  { why: 'a cancelled request', stream: breakOff, aborted: true, code: 'CANCEL' },
])('the error after $why contains no secrets', async ({ stream, aborted, code }) => {
  const signal = aborted ? AbortSignal.abort() : new AbortController().signal
  const paths = pathsOver(stream)
  for (const send of [paths.sorlix, paths.qbs]) {
    const error = await send({ ...request, signal }).catch(error => error)
    expect(error).toMatchObject({ code })
    expect(JSON.stringify({ ...error, message: error.message })).not.toContain('SECRET')
  }
})

it('reports how many bytes have arrived, and that the network operator broke the connection', async () => {
  async function* cutShort() {
    yield Buffer.from('abc')
    throw Object.assign(new Error('cut'), { code: 'ECONNRESET' })
  }
  const headers = { server: 'operator' }
  const { qbs } = pathsOver(async () => ({ status: 200, headers, stream: cutShort() }) as unknown as Answer)
  const { stream } = await qbs({ ...request, signal: new AbortController().signal })
  const error = await Array.fromAsync(stream).catch(error => error)
  expect(error).toMatchObject({ where: 'test:response.body.error', tips: '请求被运营商拦截' })
  expect(error.message).toMatch(/^transportSize:3;$/m)
})
