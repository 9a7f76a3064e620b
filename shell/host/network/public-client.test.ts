import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { localAddresses } from './public-client.ts'
import { startTestService, type TestService } from './test-service.ts'
import { openThreadClients, type ThreadClients } from './threads.ts'

let service: TestService
let outside: ThreadClients
let local: ThreadClients

beforeAll(async () => {
  service = await startTestService({
    '/echo': (request, response) => response.end(JSON.stringify(request.headers)),
    '/redirect': (request, response) => {
      const to = new URL(request.url!, 'http://x').searchParams.get('to')!
      response.writeHead(302, { location: to, 'set-cookie': 'a=1' }).end()
    },
  })
  const network = { certificate: service.certificate, loopbackHosts: ['cloud.test'] }
  const cookie = {
    name: 'session',
    value: 's',
    domain: 'drive.cloud.test',
    path: '/',
    secure: false,
    httpOnly: true,
  }
  outside = openThreadClients({ network, cookies: [cookie] })
  local = openThreadClients({ network: { ...network, publicPorts: 'all' }, cookies: [cookie] })
})
afterAll(async () => {
  await Promise.all([outside.close(), local.close()])
  await service.close()
})

it('refuses requests to this machine, even if they use another name or another form of its address', async () => {
  const port = new URL(service.http('localhost')).port
  const hosts = ['localhost', '127.0.0.1', '0x7f.1', '[::1]', '[::ffff:127.0.0.1]', 'drive.cloud.test']
  const links = [
    ...hosts.map(host => `http://${host}:${port}/echo`),
    `${service.https('drive.cloud.test')}/echo`,
  ]
  for (const url of [...links, `${service.https('127.0.0.1')}/echo`]) {
    await expect(outside.publicHttp.request({ url }), url).rejects.toMatchObject({ code: 'NOT_PUBLIC' })
  }
  expect(service.asked).toEqual([])
})

it('if requests to this machine are allowed, they carry no cookies, and follow no redirects to other local machines', async () => {
  for (const from of [service.http('drive.cloud.test'), service.https('drive.cloud.test')]) {
    const { status, body } = await local.publicHttp.request({ url: `${from}/redirect?to=/echo` })
    expect(status).toBe(200)
    expect(JSON.parse(Buffer.from(body).toString())).not.toHaveProperty('cookie')
    for (const to of [
      'http://10.0.0.1/',
      'https://192.168.1.1/',
      'http://169.254.169.254/',
      'http://[fd00::1]/',
    ]) {
      await expect(local.publicHttp.request({ url: `${from}/redirect?to=${to}` })).rejects.toMatchObject({
        code: 'NOT_PUBLIC',
      })
    }
  }
})

it('reaches only the public ports of this machine', async () => {
  const [own, other] = [service.http('localhost'), service.https('drive.cloud.test')]
  const publicPorts = [Number(new URL(own).port)]
  const network = { certificate: service.certificate, loopbackHosts: ['cloud.test'], publicPorts }
  const clients = openThreadClients({ network, cookies: [] })
  onTestFinished(() => clients.close())
  const ask = (url: string) => clients.publicHttp.request({ url })
  expect((await ask(`${own}/echo`)).status).toBe(200)
  await expect(ask(`${own}/redirect?to=${other}/echo`)).rejects.toMatchObject({ code: 'NOT_PUBLIC' })
})

it.each([
  { address: '8.8.8.8', isLocal: false },
  { address: '172.32.0.1', isLocal: false },
  { address: '2400:3200::1', isLocal: false },
  { address: '64:ff9b::808:808', isLocal: false },
  { address: '0.0.0.0', isLocal: true },
  { address: '100.64.0.1', isLocal: true },
  { address: '172.31.255.255', isLocal: true },
  { address: '255.255.255.255', isLocal: true },
  { address: '::', isLocal: true },
  { address: '::ffff:192.168.0.1', isLocal: true },
  { address: '64:ff9b::a00:1', isLocal: true },
  { address: 'fe80::1', isLocal: true },
])('recognises whether $address is a local address', ({ address, isLocal }) => {
  expect(localAddresses().check(address, address.includes(':') ? 'ipv6' : 'ipv4')).toBe(isLocal)
})
