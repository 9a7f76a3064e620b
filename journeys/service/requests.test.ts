import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { envConfig, setLocalEnvironment } from '#shared/env-config.ts'
import { configureRequests, driveRequest, panRequest, tryDriveRequest } from '#shared/request/index.ts'
import { openThreadClients, type ThreadClients } from '#shell/threads'
import { startTestCloud, type TestCloud } from '../../cloud/testing.ts'

let cloud: TestCloud
let clients: ThreadClients

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  cloud = await startTestCloud()
  const { hostname } = new URL(cloud.addresses.drive)
  const cookies = [...cloud.signIn({ nickname: '小明' }).cookies].map(([name, value]) => ({
    name,
    value,
    domain: hostname,
    path: '/',
    secure: true,
    httpOnly: true,
  }))
  const network = { certificate: cloud.certificate, cookieHosts: [hostname] }
  clients = openThreadClients({ network, cookies })
  configureRequests({ ...clients, platform: 'linux' })
  setLocalEnvironment({ cloudDriveUrl: cloud.addresses.drive, cloudPanUrl: cloud.addresses.drive })
})
afterAll(async () => {
  await clients.close()
  await cloud.close()
})

const path = '/1/clouddrive/auth/pc/flush'
const flush = (retry: number, timeout = 60_000) =>
  tryDriveRequest({ url: envConfig.cloudDriveUrl + path, retry, timeout })

it('the drive and the account service accept requests of the signed-in user', async () => {
  expect(await driveRequest({ url: envConfig.cloudDriveUrl + path })).toMatchObject({ code: 0, data: {} })
  expect(await panRequest('/desktop/account/userinfo')).toMatchObject([null, { success: true }])
})

it.each([
  { fault: { drop: 'before' }, error: { code: 'NET_ERROR', tips: '网络异常', level: 1 } },
  { fault: { drop: 'after' }, error: { code: 'NET_ERROR', tips: '网络异常', level: 1 } },
  // The time limit is so short that even a normal answer can miss it on a busy machine. So this case has many retries.
  {
    fault: { delay: 60_000 },
    timeout: 300,
    retries: 9,
    error: { code: 'NET_ERROR', tips: '网络异常', level: 1 },
  },
  { fault: { status: 500 }, error: { code: '', tips: '任务异常', level: 1, status: 500 } },
  {
    fault: { status: 400, code: 14001, message: 'x' },
    error: { code: 14001, tips: '网络异常，请稍后重试', level: 1 },
  },
  { fault: { status: 400, code: 31001, message: 'x' }, error: { code: 31001, tips: '请重新登录', level: 1 } },
])(
  'the error after $fault has a text for the user, and a retry succeeds',
  async ({ fault, error, timeout, retries = 1 }) => {
    await cloud.steer.post('/faults', { path, times: 2, fault })
    expect(await flush(0, timeout)).toMatchObject([error])
    expect(await flush(retries, timeout)).toMatchObject([null, { code: 0 }])
  },
)
