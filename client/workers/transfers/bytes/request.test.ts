import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { openByteThreads } from './index.ts'

test('a request through a thread returns answers, errors and cookies like any other request', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/silent') return
    response.writeHead(request.url === '/wrong' ? 403 : 200, { 'set-cookie': 'seat=7', 'x-way': 'here' })
    request.pipe(response)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const cookies: unknown[] = []
  const threads = openByteThreads({
    network: { network: { cookieHosts: ['127.0.0.1'] }, cookies: [] },
    takeCookies: (url, lines) => cookies.push([url, lines]),
  })
  onTestFinished(async () => {
    await threads.close()
    server.closeAllConnections()
    server.close()
  })
  const ask = (path: string, more: { signal?: AbortSignal; timeout?: number } = {}) =>
    threads.request({
      url: address + path,
      method: 'POST',
      headers: {},
      body: '名字',
      timeout: 9000,
      ...more,
    })

  const { status, headers, body } = await ask('/file')
  expect([status, headers['x-way'], new TextDecoder().decode(body)]).toEqual([200, 'here', '名字'])
  expect(cookies).toEqual([[`${address}/file`, ['seat=7']]])
  expect((await ask('/wrong')).status).toBe(403)

  await expect(ask('/silent', { timeout: 50 })).rejects.toMatchObject({ code: 'TIMEOUT' })
  const aborted = new AbortController()
  const asked = ask('/silent', { signal: aborted.signal })
  aborted.abort()
  await expect(asked).rejects.toMatchObject({ code: 'CANCEL' })
})
