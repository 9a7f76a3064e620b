import { once } from 'node:events'
import { createServer } from 'node:net'
import { pipeline, Readable } from 'node:stream'
import { brotliCompressSync, gzipSync } from 'node:zlib'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { HttpClient, HttpRequest, NetworkHandover } from '../types.ts'
import { bodyOf, startTestService, type TestService } from './test-service.ts'
import { openThreadClients, type ThreadClients } from './threads.ts'

const BIG = 64 * 1024 * 1024
const TEXT = '网盘'.repeat(1000)
const BOMB = Buffer.concat(Array(200).fill(gzipSync(Buffer.alloc(1024 * 1024))))

let service: TestService
let handover: NetworkHandover
let clients: ThreadClients
let streamClosed: Promise<number>

beforeAll(async () => {
  const sent = Promise.withResolvers<number>()
  streamClosed = sent.promise
  service = await startTestService({
    '/silent': () => {},
    '/to-silent': (_, response) => response.writeHead(302, { location: '/silent' }).end(),
    '/cut': (_, response) => {
      response.writeHead(200, { 'content-length': 1000 })
      response.write('half', () => response.destroy())
    },
    '/dripping': (_, response) => response.writeHead(200).write('begun'),
    '/bomb': (_, response) => response.writeHead(200, { 'content-encoding': 'gzip' }).end(BOMB),
    '/endless': (_, response) => {
      const go = () => {
        while (!response.destroyed && response.write(Buffer.alloc(65536)));
      }
      response.on('drain', go)
      go()
    },
    '/broken-gzip': (_, response) => response.writeHead(200, { 'content-encoding': 'gzip' }).end('no gzip'),
    '/loop': (_, response) => response.writeHead(302, { location: '/loop' }).end(),
    '/echo': async (request, response) => {
      const body = await bodyOf(request)
      response.setHeader('set-cookie', ['a=1', 'b=2'])
      response.setHeader('x-two', ['one', 'two'])
      response.end(
        JSON.stringify({ method: request.method, headers: request.headers, body: body.toString() }),
      )
    },
    '/redirect': (request, response) => {
      const query = new URL(request.url!, 'http://x').searchParams
      request.resume()
      response.writeHead(Number(query.get('status')), { location: query.get('to')! }).end('moved')
    },
    '/text': (request, response) => {
      const accepted = request.headers['accept-encoding'] ?? ''
      const kind = new URL(request.url!, 'http://x').searchParams.get('kind')!
      if (!accepted.includes(kind)) return response.end(TEXT)
      const body = kind === 'br' ? brotliCompressSync(TEXT) : gzipSync(TEXT)
      response.writeHead(200, { 'content-encoding': kind, 'content-length': body.length }).end(body)
    },
    '/big': (_, response) => {
      let pieces = 0
      function* content() {
        while (pieces * 65536 < BIG) yield Buffer.alloc(65536, pieces++)
      }
      pipeline(Readable.from(content()), response, () => sent.resolve(pieces * 65536))
    },
  })
  const { certificate } = service
  handover = { network: { certificate, loopbackHosts: ['cloud.test', 'other.test'] }, cookies: [] }
  clients = openThreadClients(handover)
})
afterAll(async () => {
  await clients.close()
  await service.close()
})

const json = async (client: HttpClient, request: HttpRequest) =>
  JSON.parse(Buffer.from((await client.request(request)).body).toString())

describe.each(['http', 'fallback'] as const)('the HTTP client named "%s"', which => {
  it.each([
    { why: 'an answer that never comes', path: '/silent', timeout: 100, code: 'TIMEOUT' },
    { why: 'a body that stops', path: '/dripping', timeout: 100, code: 'TIMEOUT' },
    { why: 'a missing answer after a redirect', path: '/to-silent', timeout: 100, code: 'TIMEOUT' },
    { why: 'a body cut short', path: '/cut', code: 'ECONNRESET' },
    { why: 'a body that is not compressed as its header says', path: '/broken-gzip', code: 'Z_DATA_ERROR' },
    { why: 'an endless chain of redirects', path: '/loop', code: 'TOO_MANY_REDIRECTS' },
  ])('fails for $why, and does not show the query in the error', async ({ path, timeout, code }) => {
    const url = `${service.https('drive.cloud.test')}${path}?sign=secret`
    const error = await clients[which].request({ url, timeout }).catch(error => error)
    expect(error).toMatchObject({ name: 'NetworkError', code })
    expect(error.message).toContain('GET https://drive.cloud.test')
    expect(error.message).not.toContain('secret')
  })

  it('accepts an answer that came in time while the process was too busy to read it', async () => {
    const url = `${service.https('drive.cloud.test')}/text?kind=none`
    const answer = clients[which].request({ url, timeout: 1000 })
    await new Promise(setImmediate)
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2000)
    expect((await answer).status).toBe(200)
  })

  it('fails when no server listens, and for invalid addresses', async () => {
    const server = createServer().listen(0, '127.0.0.1')
    await once(server, 'listening')
    const { port } = server.address() as { port: number }
    await new Promise(done => server.close(done))
    await expect(clients[which].request({ url: `http://localhost:${port}/` })).rejects.toMatchObject({
      code: 'ECONNREFUSED',
    })
    for (const url of ['file:///etc/passwd', 'drive', '']) {
      await expect(clients[which].request({ url })).rejects.toMatchObject({ code: 'ERR_INVALID_URL' })
    }
  })

  it('trusts only the given certificate', async () => {
    const stranger = openThreadClients({ network: { loopbackHosts: ['cloud.test'] }, cookies: [] })
    const request = { url: `${service.https('drive.cloud.test')}/echo` }
    await expect(stranger[which].request(request)).rejects.toMatchObject({
      code: 'DEPTH_ZERO_SELF_SIGNED_CERT',
    })
    await expect(clients[which].request(request)).resolves.toMatchObject({ status: 200 })
    await stranger.close()
  })

  it('can be cancelled before the answer, after a redirect and during the body', async () => {
    for (const path of ['/silent', '/to-silent', '/dripping']) {
      const abort = new AbortController()
      const from = service.asked.length
      const answer = clients[which].request({ url: service.http('localhost') + path, signal: abort.signal })
      const last = path === '/to-silent' ? 'GET /silent' : `GET ${path}`
      await expect.poll(() => service.asked.slice(from), { interval: 5 }).toContain(last)
      abort.abort()
      await expect(answer).rejects.toMatchObject({ code: 'ABORTED' })
      await expect(
        clients[which].request({ url: service.http('localhost'), signal: abort.signal }),
      ).rejects.toMatchObject({
        code: 'ABORTED',
      })
    }
  })
})

it('returns headers with lower-case names and without cookies', async () => {
  const answer = await clients.http.request({
    url: `${service.http('localhost')}/echo`,
    method: 'POST',
    body: 'x',
  })
  expect(answer).toMatchObject({ status: 200, statusText: 'OK', headers: { 'x-two': 'one, two' } })
  expect(answer.headers).not.toHaveProperty('set-cookie')
})

it.each([
  { status: 301, method: 'POST', next: 'GET', body: '' },
  { status: 303, method: 'PUT', next: 'GET', body: '' },
  { status: 302, method: 'PUT', next: 'PUT', body: 'content' },
  { status: 307, method: 'POST', next: 'POST', body: 'content' },
])('follows redirect $status after $method with $next', async ({ status, method, next, body }) => {
  const url = `${service.http('localhost')}/redirect?status=${status}&to=/echo`
  expect(await json(clients.http, { url, method, body: 'content' })).toMatchObject({ method: next, body })
})

it('sends no secret headers when a redirect leads to another origin', async () => {
  const headers = { Authorization: 'token', Cookie: 'a=b', 'X-Kind': 'kept' }
  const from = service.https('drive.cloud.test')
  const follow = async (to: string) =>
    (await json(clients.http, { url: `${from}/redirect?status=307&to=${to}/echo`, headers })).headers
  expect(await follow(from)).toMatchObject({ authorization: 'token', cookie: 'a=b', 'x-kind': 'kept' })
  for (const other of [service.https('other.test'), service.http('drive.cloud.test')]) {
    const received = await follow(other)
    expect(received).toMatchObject({ 'x-kind': 'kept' })
    expect(received).not.toHaveProperty('authorization')
    expect(received).not.toHaveProperty('cookie')
  }
})

it('decompresses an answer unless the caller asked for the compressed form', async () => {
  for (const kind of ['gzip', 'br']) {
    const url = `${service.http('localhost')}/text?kind=${kind}`
    const plain = await clients.http.request({ url })
    expect(Buffer.from(plain.body).toString()).toBe(TEXT)
    expect(plain.headers).not.toHaveProperty('content-length')
    const packed = await clients.http.request({ url, headers: { 'Accept-Encoding': kind } })
    expect(packed.headers).toMatchObject({
      'content-encoding': kind,
      'content-length': `${packed.body.length}`,
    })
    const streamed = await clients.http.stream({ url })
    expect(Buffer.concat(await Array.fromAsync(streamed.stream)).toString()).toBe(TEXT)
  }
})

it.each(['/bomb', '/endless'])('refuses an answer that would fill the memory: %s', async path => {
  const answer = clients.http.request({ url: service.http('localhost') + path, timeout: 20_000 })
  await expect(answer).rejects.toMatchObject({ code: 'TOO_LARGE' })
})

it('sends a body piece by piece', async () => {
  async function* pieces() {
    for (const piece of ['one ', 'two ', 'three']) yield Buffer.from(piece)
  }
  const { stream } = await clients.http.stream({
    url: `${service.http('localhost')}/echo`,
    method: 'PUT',
    body: pieces(),
  })
  expect(JSON.parse(Buffer.concat(await Array.fromAsync(stream)).toString())).toMatchObject({
    body: 'one two three',
  })
})

it('reads no faster than its caller, and closes the connection when the caller stops reading', async () => {
  const { stream } = await clients.http.stream({ url: `${service.http('localhost')}/big` })
  let read = 0
  for await (const chunk of stream) {
    // Each piece of 64 KiB is filled with its number.
    expect(chunk[0]).toBe(Math.floor(read / 65536) % 256)
    read += chunk.length
    if (read > 1024 * 1024) break
  }
  expect(await streamClosed).toBeLessThan(BIG / 2)
})

it('cancels running requests when the client is closed', async () => {
  const own = openThreadClients(handover)
  const from = service.asked.length
  const answer = own.http.request({ url: `${service.http('localhost')}/silent` })
  answer.catch(() => {})
  await expect.poll(() => service.asked.length, { interval: 5 }).toBeGreaterThan(from)
  await own.close()
  await expect(answer).rejects.toMatchObject({ code: 'ABORTED' })
  await expect(own.http.request({ url: service.http('localhost') })).rejects.toMatchObject({
    code: 'ABORTED',
  })
})
