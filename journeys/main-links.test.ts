import { once } from 'node:events'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../cloud/testing.ts'
import { writeCookies } from '../shell/host/network/cookie-file.ts'
import { startClient as spawnClient } from '../tools/lib/client.ts'
import type {} from './pages/bridge/bridge.ts'
import { startClient, type TestClient } from './support/client.ts'
import { openedOver } from './support/dialogs.ts'
import { until } from './support/until.ts'

declare const heard: Record<'deeplink:dispatch' | 'zelt:message:received', any[]>

const MAIN = 'index.html'
const LOGIN = 'login-window.html'

let cloud: TestCloud
let running: TestClient | undefined

beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  await running?.quit()
  await cloud?.close()
})

async function signedIn(): Promise<string> {
  const { uid, cookies } = cloud.signIn()
  const host = new URL(cloud.addresses.drive).hostname
  const lasting = {
    domain: host,
    path: '/',
    secure: true,
    httpOnly: true,
    expirationDate: Date.now() / 1000 + 3600,
  }
  await writeCookies(
    join(cloud.dataDir, 'cookies.json'),
    [...cookies].map(([name, value]) => ({ name, value, ...lasting })),
  )
  return uid
}

async function listeningPage(): Promise<Page> {
  const page = await running!.page(MAIN)
  await page.evaluate(() => {
    const heard: Record<string, unknown[]> = { 'deeplink:dispatch': [], 'zelt:message:received': [] }
    Object.assign(globalThis, { heard })
    client.bridge.on('deeplink:dispatch', link => heard['deeplink:dispatch']!.push(link))
    client.bridge.on('zelt:message:received', message => heard['zelt:message:received']!.push(message))
  })
  return page
}

it('passes links and pushed messages to the main window', async () => {
  const uid = await signedIn()
  const { dataDir } = cloud
  running = await startClient({ dataDir, standIns: [MAIN], args: ['vemloclouddrive://web_save?fid=1'] })
  const main = await listeningPage()
  const latest = () => main.evaluate(() => client.bridge.invoke('biz.getDeeplinkInfo'))
  expect(await latest()).toMatchObject({ action: 'web_save', payload: { fid: '1' } })

  const link = 'vemloclouddrive://web_download/?id=7&name=%E7%BD%91%E7%9B%98'
  const second = spawnClient({ dataDir, args: [link, '--action=upload', '/etc'] })
  expect(await once(second, 'exit')).toEqual([0, null])
  const info = {
    action: 'web_download',
    payload: { id: '7', name: '网盘' },
    raw: link,
    tm: expect.any(Number),
  }
  await until('the link', () => main.evaluate(() => heard['deeplink:dispatch'].length > 0))
  expect(await main.evaluate(() => heard['deeplink:dispatch'])).toEqual([info])
  expect(await latest()).toEqual(info)

  const channel = 'clouddrive_server_channel_vemlo_pc'
  await main.evaluate(
    (channel, uid) => client.bridge.invoke('zelt.registerChannelWithUserId', channel, uid),
    channel,
    uid,
  )
  await cloud.steer.post('/push', { uid, message: { type: 'user_behavior', fid_list: ['f1'] } })
  await until('the message', () => main.evaluate(() => heard['zelt:message:received'].length > 0))
  const [message] = await main.evaluate(() => heard['zelt:message:received'])
  expect(JSON.parse(message.data)).toMatchObject({ type: 'user_behavior', fid_list: ['f1'] })

  await until('the helper server', () =>
    main.evaluate(async () => (await client.bridge.invoke('sys.getServerWorkerPerformance')).cpStartTime),
  )
  expect(await running.quit()).toBe(0)
  running = undefined
})

it('the menu of the title bar can end the client', async () => {
  await writeCookies(join(cloud.dataDir, 'cookies.json'), [])
  running = await startClient({ dataDir: cloud.dataDir })
  const login = await running.page(LOGIN)
  await login.mouse.click(60, 20, { button: 'right' })
  const menu = await openedOver(login, 'menu')
  const ended = once(running.process, 'exit')
  await menu.locator('::-p-text(退出)').click()
  expect(await ended).toEqual([0, null])
  running = undefined
})
