import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import { startSignedIn } from './support/main-window.ts'
import { until } from './support/until.ts'

const CRASHES = 10

it('the window still works after huge replies, strange errors and crashed pages', async () => {
  await using running = await startSignedIn()
  const { cloud, client, main } = running
  const { steer } = cloud
  const isWorking = (page: Page) => page.waitForSelector('.list-row')
  const body = JSON.stringify({ code: 0, config: [{ common: { sampleRate: 'x'.repeat(10_000_000) } }] })
  await steer.post('/faults', { path: '/api/v1/jconfig', times: 0, fault: { body } })
  await isWorking(main)
  await main.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith('ombril')) localStorage.removeItem(key)
  })
  await main.reload()
  await isWorking(main)

  const member = JSON.stringify({
    code: 0,
    status: 200,
    data: { member_type: 'VIP', more: 'x'.repeat(50_000_000) },
  })
  await steer.post('/faults', { path: '/1/clouddrive/member', times: 1, fault: { body: member } })
  await main.evaluate(() => store.dispatch.user.fetchMemberInfo())
  await main.evaluate(() => {
    const broken = new Proxy(new Error('broken'), {
      get() {
        throw broken
      },
    })
    const ring: Record<string, unknown> = { message: 'ring' }
    ring['reason'] = ring
    for (const reason of [broken, ring, null, 5]) {
      const promise = Promise.resolve()
      dispatchEvent(new PromiseRejectionEvent('unhandledrejection', { promise, reason }))
      dispatchEvent(new ErrorEvent('error', { error: reason, message: 'x' }))
    }
  })
  await until('the errors', async () => {
    const { body } = await steer.get('/records', { kind: 'monitoring', category: 1 })
    return body.some(({ log }: { log: { w_msg: string } }) => log.w_msg === 'ring')
  })

  for (let n = 1; n <= CRASHES; n++) {
    const page = await client.page('index.html')
    await isWorking(page)
    page.goto('chrome://crash').catch(() => {}) // a crashed page never answers
    await until('the report of the end', async () => {
      const { body } = await steer.get('/records', { kind: 'monitoring', category: 1010 })
      return body.length >= n
    })
  }
  await isWorking(await client.page('index.html'))
  const reports = (await steer.get('/records', { kind: 'monitoring', count: 1000 })).body
  expect(reports.filter(({ category }: { category: string }) => category === '1').length).toBeLessThan(10)
  expect(client.log()).not.toMatch(/jssdk|jconfig|pryx|tracker/)
})
