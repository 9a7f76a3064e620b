import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { serviceRequestHook } from '../../client/main/links/service-requests.ts'
import { ENVIRONMENTS } from '../../client/shared/env-config.ts'
import { createNetwork, type NetworkHost } from '../../shell/host/network/index.ts'

const server = createServer((request, answer) => answer.end(JSON.stringify(request.headers)))
let network: NetworkHost
let dataDir: string
let port: number

beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  port = (server.address() as AddressInfo).port
  dataDir = await mkdtemp(join(tmpdir(), 'requests-'))
  network = await createNetwork({ dataDir, network: { loopbackHosts: ['.localhost'] } })
  const [cloudDriveUrl, cloudPanUrl] = [`http://drive.localhost:${port}`, `http://pan.localhost:${port}`]
  network.addHook(serviceRequestHook({ ...ENVIRONMENTS.daily, cloudDriveUrl, cloudPanUrl }))
})
afterAll(async () => {
  await network.close()
  server.close()
  await rm(dataDir, { recursive: true })
})

async function headersSentTo(host: string, headers = {}) {
  const { body } = await network.http.request({ url: `http://${host}.localhost:${port}/`, headers })
  const { origin, referer } = JSON.parse(Buffer.from(body).toString())
  return { origin, referer }
}

it('requests to the service get an "Origin" header with the address of its web site, unless they already have one', async () => {
  const site = `http://pan.localhost:${port}`
  expect(await headersSentTo('drive')).toEqual({ origin: site, referer: site })
  expect(await headersSentTo('drive', { Origin: 'https://a.test' })).toEqual({ origin: 'https://a.test' })
  expect(await headersSentTo('elsewhere')).toEqual({})
})
