import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'
import { startShellForTest, type TestShell } from './support/shell.ts'
import { until } from './support/until.ts'

/** The requests to the service, and the cookies that came with each of them. */
const asked = new Map<string, string>()
const servers: Server[] = []
let service: string
let stranger: string
let test: TestShell

async function serve(host: string, answer: (path: string) => string): Promise<string> {
  const server = createServer(({ url = '', headers }, reply) => {
    if (host !== '127.0.0.1') asked.set(url, headers.cookie ?? '')
    const text = answer(url)
    if (text.startsWith('http')) reply.writeHead(302, { location: text }).end()
    else reply.writeHead(200, { 'content-type': 'text/html' }).end(text)
  })
  servers.push(server)
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  return `http://${host}:${(server.address() as AddressInfo).port}`
}

/** Tries to open a window three times a second. The client allows only one window a second, so some attempts fail. */
const opening = (url: string) => `<!doctype html><script>setInterval(() => open('${url}'), 300)</script>`

beforeAll(async () => {
  service = await serve('drive.localhost', path => {
    if (path === '/away') return `${stranger}/back`
    if (path === '/with-frame') return `<!doctype html><iframe src="${stranger}/frame"></iframe>`
    return path === '/own' ? opening('/act/own') : 'done'
  })
  stranger = await serve('127.0.0.1', path =>
    path === '/back' || path === '/redirect' ? `${service}/act${path}` : opening(`${service}/act${path}`),
  )
  test = await startShellForTest({ network: { cookieHosts: ['drive.localhost'], localOrigins: [service] } })
  await test.shell.network.cookies.set({ url: service, name: '__uid', value: '42' })
})
afterEach(async () => {
  for (const window of test.shell.windows.all()) await window.destroy()
})
afterAll(async () => {
  await test?.close()
  for (const server of servers) {
    server.closeAllConnections()
    server.close()
  }
})

it.each([
  {
    why: 'another site opens a window of the service',
    first: () => `${stranger}/window`,
    act: '/act/window',
    login: '',
  },
  {
    why: 'another site redirects to the service',
    first: () => `${stranger}/redirect`,
    act: '/act/redirect',
    login: '',
  },
  {
    why: 'the service redirects to another site, which redirects back',
    first: () => `${service}/away`,
    act: '/act/back',
    login: '',
  },
  {
    why: 'a frame of another site opens a window of the service',
    first: () => `${service}/with-frame`,
    act: '/act/frame',
    login: '',
  },
  {
    why: 'the service itself opens a window',
    first: () => `${service}/own`,
    act: '/act/own',
    login: '__uid=42',
  },
])(
  'sends the login cookie to the service only if no other site is involved: $why',
  async ({ first, act, login }) => {
    // The test must not control this page with Puppeteer. While it does, windows that the page opens stay empty, so
    // they would never send the request that the test waits for.
    await test.shell.windows.openForeign(first())
    await until('the request', () => asked.has(act))
    expect(asked.get(act)).toBe(login)
  },
)
