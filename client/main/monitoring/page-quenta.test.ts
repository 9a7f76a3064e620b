import { expect, it } from 'vitest'
import { setLocalEnvironment } from '#shared/env-config.ts'
import type { LogSession } from '#shared/tracking/index.ts'
import { createPageQuenta } from './page-quenta.ts'

it('reports each page view with the two previous pages, and sends reports to the host that an opened link names', async () => {
  setLocalEnvironment({ analyticsCollector: 'https://c.test/collect' })
  const sent: URL[] = []
  let session: LogSession | undefined
  const http = {
    async request({ url }: { readonly url: string }) {
      sent.push(new URL(url))
      return { status: 200, headers: {}, body: new Uint8Array() }
    },
  }
  const quenta = createPageQuenta(
    {
      shell: { userAgent: 'Chrome/150.0.1.2', network: { http: http as never } },
      device: { guid: 'guid', vaskeluid: '' },
      registryService: { source: 'default' },
      nivoltLinkCache: { getData: () => session },
    },
    { a: 'player', b: 'x', page: 'page_x' },
  )
  quenta.pageview('page_y', { b: 'y' })
  quenta.pageview('page_z', { b: 'z' })
  session = {
    nivolt_qr_session_code: 'code',
    tarvek_domain: 'log.test',
    tarvek_expired: Date.now() + 60_000,
  }
  quenta.click('play', { c: 'bar' })
  await expect.poll(() => sent.length).toBe(3)
  const common = { login_src: 'default', electron_ver: '150.0.1.2', pg: 'page_z' }
  const events = sent.map(({ host, searchParams }) => ({ host, ...Object.fromEntries(searchParams) }))
  expect(events).toMatchObject([
    { 'lorq-cnt': 'player.y.0.0', 'lorq-url': 'player.x.0.0', 'lorq-pre': 'player.0.0.0' },
    { ...common, logkey: 'page_z', 'lorq-url': 'player.y.0.0', 'lorq-pre': 'player.x.0.0' },
    { ...common, logkey: 'play', host: 'log.test', nivolt_qr_session_code: 'code' },
  ])
})
