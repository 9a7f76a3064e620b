import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { getActLock } from '#shared/lock.ts'
import { configureRequests } from '#shared/request/index.ts'
import { shell } from '#shell/page'
import { stubLocalStorage } from '../../foundation/test-storage.ts'
import { bindToast } from '../../foundation/toast.ts'
import { userInfo } from '../../foundation/user-info-cache.ts'
import { loginBus } from '../buses.ts'
import { createStore } from '../create-store.ts'
import { joinSteps } from '../later-steps.ts'
import type { StoreOf } from '../model.ts'
import { models } from '../models.ts'
import { SESSION_ENDED } from './user-session.ts'
import { getMemberFlags, signedOut } from './user-state.ts'

const GB = 1024 ** 3
const ACCOUNT = { uid: 'u1', originUid: 'o1', nickname: '小云', avatarUri: 'http://a.test/1', pus: 'secret' }

let store: StoreOf<typeof models>
/**
 * The service's answers by path. If a value is a promise, the service answers when it resolves. If it is undefined, the
 * connection is lost.
 */
let service: Record<string, unknown>
let cookies: { name: string; value: string }[]
/** Requests to the service and calls to the main process, in the order in which they were made. */
let done: [what: string, with_?: any][]
let stored: Map<string, string>

beforeEach(() => {
  // The client requests the user's account at most once a second. Reset this limit before each test.
  getActLock('fetchUserInfoByNode').unlock()
  vi.useFakeTimers()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  stored = stubLocalStorage()
  done = []
  cookies = [{ name: '__uid', value: 'u1' }]
  vi.spyOn(shell, 'call').mockImplementation(async (method, payload) => {
    if (method === 'sys.cookiesRaw') return [null, cookies]
    if (method === 'user.getUserPreference') return { permissionSwitch: {} }
    if (method === 'transfer.call') return { upload: [], download: [] }
    done.push([method, payload])
  })
  bindToast({ success: text => done.push([text]), error: text => done.push([text]) })
  service = {
    '/desktop/account/userinfo': { success: true, data: ACCOUNT },
    '/desktop/account/logout': { success: true },
    '/1/clouddrive/member': { code: 0, data: { member_type: 'VIP', use_capacity: 2 * GB } },
    '/api/desktop/ab': {
      success: true,
      data: { userResMap: { vemlo_backup_switch: [{ items: [{ is_open: 'true' }] }] } },
    },
    '/1/clouddrive/user/insight': { code: 0, data: { backup_status: 'ON', backup_qq: 1 } },
    '/1/clouddrive/transfer/upload/pdir': { code: 0, data: { pdir_fid: 'f1', pdir_name: '快传' } },
  }
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url }) {
        const { pathname } = new URL(url)
        done.push([pathname])
        const reply = await service[pathname]
        if (!reply) throw Object.assign(new Error('lost'), { code: 'ECONNRESET' })
        return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify(reply)) }
      },
    },
  })
  store = createStore(models)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const calls = (name: string) => done.filter(([what]) => what === name).map(([, payload]) => payload)
const settle = async <T>(work: Promise<T>): Promise<T> => {
  await vi.runAllTimersAsync()
  return work
}
const signIn = async () => {
  await settle(store.dispatch.user.init())
  vi.advanceTimersByTime(2000)
}

it('merges the user data of all services, and sends it to the main process', async () => {
  let sentFirst: unknown
  store.subscribe(({ user }) => {
    if (user.isLogin) sentFirst ??= calls('biz.updateUserInfo').at(-1)
  })
  await signIn()
  expect(sentFirst).toMatchObject({ uid: 'u1' })
  const { user } = store.getState()
  expect(user).toMatchObject({
    isLogin: true,
    uid: 'u1',
    loginInThisTime: true,
    enableFileBackup: true,
    fastRootDirInfo: { pdir_fid: 'f1', pdir_name: '快传' },
    userInfo: {
      isVip: true,
      surplus: 8 * GB,
      nickname: '小云',
      avatarUri: 'https://a.test/1',
      backup_qq: true,
    },
  })
  expect(user.userInfo.originUid).toBe('o1')
  expect(calls('biz.updateUserInfo').at(-1)).toEqual(user)
  expect(globalThis.user).toEqual(user)
  expect(userInfo.getUserType()).toBe('VIP')
  expect(calls('/1/clouddrive/auth/pc/flush')).not.toEqual([])
  expect(JSON.stringify([done, [...stored]])).not.toContain('secret')

  await settle(store.dispatch.user.updateAllInfo({ checkLoginInTime: true }))
  expect(store.getState().user.loginInThisTime).toBe(false)
})

it('reads the list of disks again after an upload from an unknown disk, so that the next upload can report the type of this disk', async () => {
  await signIn()
  const disks = [{ blocks: 2, used: 1, available: 1, mounted: 'E:', drivetype: 2 }]
  const call = vi.mocked(shell.call).getMockImplementation()!
  vi.mocked(shell.call).mockImplementation(async (method, payload) =>
    method === 'sys.getLocalDisks' ? disks : call(method, payload),
  )
  vi.stubGlobal('navigator', { userAgent: 'Windows NT 10.0' })
  const kind = () => settle(store.dispatch.uploadTask.getWinSource({ filePath: 'E:\\film.mp4' }))
  expect([await kind(), await kind()]).toEqual(['DRIVE_UNKNOWN', 'DRIVE_REMOVABLE'])
})

it('neither shows nor stores a nickname that is not text', async () => {
  service['/desktop/account/userinfo'] = { success: true, data: { ...ACCOUNT, nickname: { zh: '小云' } } }
  await signIn()
  expect(store.getState().user).toMatchObject({ isLogin: true, userInfo: { nickname: 'Vemlo网盘会员' } })
  expect(JSON.stringify([...stored])).not.toContain('小云')
})

it('limits the download traffic until the user becomes a member', async () => {
  service['/1/clouddrive/member'] = { code: 0, data: { member_type: 'NORMAL' } }
  service['/api/desktop/ab'] = {
    success: true,
    data: { userResMap: { download_flow_control: [{ items: [{ open_flow_ctrl: '1' }] }] } },
  }
  await signIn()
  expect(store.getState().downloadTask.downloadFlowSwitch).toBe(true)
  service['/1/clouddrive/member'] = { code: 0, data: { member_type: 'SUPER_VIP' } }
  await settle(store.dispatch.user.fetchMemberInfo())
  expect(store.getState().downloadTask.downloadFlowSwitch).toBe(false)
})

it('signs in even if web storage is full', async () => {
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  await signIn()
  expect(store.getState().user).toMatchObject({ isLogin: true, userInfo: { nickname: '小云' } })
})

it('shows the stored user until the service answers, and nobody after a sign-out', async () => {
  await signIn()
  const asked = () => {
    const next = createStore(models)
    next.dispatch.user.recall()
    return next.getState().user
  }
  expect(asked()).toMatchObject({
    isLogin: false,
    uid: '',
    memberInfo: { member_type: 'VIP' },
    userInfo: { isVip: true, nickname: '小云', avatarUri: 'https://a.test/1' },
  })
  await settle(store.dispatch.user.logout('manual'))
  expect(asked()).toEqual(signedOut)
})

it('asks all services at the same time, and keeps the old data if a service fails', async () => {
  await signIn()
  done = []
  const member = Promise.withResolvers<unknown>()
  service = { '/1/clouddrive/member': member.promise }
  const refresh = store.dispatch.user.updateAllInfo()
  await vi.advanceTimersByTimeAsync(0)
  expect(new Set(done.map(([what]) => what))).toEqual(
    new Set([
      '/desktop/account/userinfo',
      '/1/clouddrive/member',
      '/api/desktop/ab',
      '/1/clouddrive/user/insight',
      '/1/clouddrive/transfer/upload/pdir',
      'sys.getLocalDisks',
    ]),
  )
  member.resolve({ code: 0, data: { member_type: 'Z_VIP' } })
  await settle(refresh)
  expect(store.getState().user).toMatchObject({
    isLogin: true,
    enableFileBackup: true,
    userInfo: { isSVip: true, isVip: false, nickname: '小云', backup_status: true },
  })
})

it('late answers to earlier requests do not undo a new membership', async () => {
  await signIn()
  const { user } = store.dispatch
  const groups = service['/api/desktop/ab']
  const slow = Promise.withResolvers<unknown>()
  const old = Promise.withResolvers<unknown>()
  service['/api/desktop/ab'] = slow.promise
  const refresh = user.updateAllInfo()
  await vi.advanceTimersByTimeAsync(0)
  service['/1/clouddrive/member'] = old.promise
  const look = user.fetchMemberInfo()
  await vi.advanceTimersByTimeAsync(0)
  service['/1/clouddrive/member'] = { code: 0, data: { member_type: 'SUPER_VIP' } }
  await user.fetchMemberInfo()
  expect(store.getState().user.userInfo.isSVip).toBe(true)
  old.resolve({ code: 0, data: { member_type: 'VIP' } })
  await settle(look)
  expect(store.getState().user.userInfo.isSVip).toBe(true)
  slow.resolve(groups)
  await settle(refresh)
  expect(store.getState().user).toMatchObject({
    userInfo: { isSVip: true, isVip: false },
    memberInfo: { member_type: 'SUPER_VIP' },
  })
})

it("if the service cannot be reached at the start, repeats its requests until the user's data has arrived", async () => {
  const all = service
  service = { '/desktop/account/userinfo': { success: true, data: ACCOUNT } }
  const { user } = store.dispatch
  const start = user.init()
  await vi.advanceTimersByTimeAsync(4000)
  await start
  expect(store.getState().user).toMatchObject({ uid: 'u1', isLogin: false })
  expect(calls('zelt.registerChannelWithUserId')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(20_000)
  service = all
  await vi.runAllTimersAsync()
  expect(store.getState().user).toMatchObject({ isLogin: true, userInfo: { isVip: true } })
  done = []
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(done).toEqual([])
})

it.each([
  ['out of reach', undefined],
  ['silent', new Promise(() => {})],
])(
  'signs in even if the service for optional features is %s, and enables backups when it answers',
  async (_, answer) => {
    const logins: boolean[] = []
    const onLogin = ({ enableFileBackup }: { enableFileBackup: boolean }) =>
      void logins.push(enableFileBackup)
    loginBus.on('login', onLogin)
    const groups = service['/api/desktop/ab']
    service['/api/desktop/ab'] = answer
    void store.dispatch.user.init()
    await vi.advanceTimersByTimeAsync(4000)
    expect(store.getState().user).toMatchObject({
      isLogin: true,
      enableFileBackup: false,
      userInfo: { nickname: '小云', isVip: true },
    })
    service['/api/desktop/ab'] = groups
    await vi.runAllTimersAsync()
    expect(store.getState().user.enableFileBackup).toBe(true)
    expect(logins).toEqual([false, true])
    loginBus.off('login', onLogin)
  },
)

it('starts and ends everything that depends on the user in a fixed order', async () => {
  const steps: string[] = []
  const record = (group: string, ...actions: string[]) =>
    joinSteps(
      group,
      Object.fromEntries(actions.map(name => [name, () => void steps.push(`${group}.${name}`)])),
    )
  const joined = [
    record('share', 'restore', 'cleanup'),
    record('cloudTask', 'restore', 'cleanup'),
    record('backupTask', 'restore', 'cleanup'),
    joinSteps('award', { init: () => Promise.reject(new Error('fails alone')) }),
  ]
  const onLogin = () => void steps.push('login')
  loginBus.on('login', onLogin)
  await signIn()
  await settle(store.dispatch.user.logout('manual'))
  expect(steps).toEqual([
    'backupTask.restore',
    'cloudTask.restore',
    'share.restore',
    'login',
    'backupTask.cleanup',
    'cloudTask.cleanup',
    'share.cleanup',
  ])
  loginBus.off('login', onLogin)
  for (const leave of joined) leave()
})

describe('the sign-out', () => {
  beforeEach(async () => {
    await signIn()
    done = []
  })

  it('signs out only once if that is requested several times, and removes all data of the user', async () => {
    const { logout } = store.dispatch.user
    await settle(Promise.all([logout('manual'), logout(SESSION_ENDED), logout()]))
    expect(done.map(([what]) => what)).toEqual([
      '/desktop/account/logout',
      'zelt.unregisterChannel',
      'biz.updateUserInfo',
      'app.logout',
    ])
    expect(calls('biz.updateUserInfo')).toMatchObject([{ isLogout: true, isLogin: false }])
    expect(calls('biz.updateUserInfo')[0]).not.toHaveProperty('userInfo')
    expect(store.getState().user).toBe(store.getInitialState().user)
    expect(stored).toEqual(new Map())
  })

  it.each([{ success: false, code: 'BUSY' }, undefined])(
    'leaves the user signed in if the service answers %o',
    async reply => {
      service['/desktop/account/logout'] = reply
      await settle(store.dispatch.user.logout('manual'))
      expect(store.getState().user.isLogin).toBe(true)
      expect(calls('app.logout')).toEqual([])
      expect(done.at(-1)).toEqual(['退登异常，请稍后重试'])

      await settle(store.dispatch.user.logout(SESSION_ENDED))
      expect(store.getState().user.isLogin).toBe(false)
      expect(calls('app.logout')).toHaveLength(1)
    },
  )

  it('signs the user out when the service no longer knows the session', async () => {
    service['/desktop/account/userinfo'] = { success: false, code: 'AUTH_ERROR:50051' }
    service['/desktop/account/logout'] = { success: false, code: 'AUTH_ERROR' }
    await settle(store.dispatch.user.updateAllInfo())
    expect(store.getState().user.isLogin).toBe(false)
    expect(calls('app.logout')).toHaveLength(1)
    expect(calls('biz.updateUserInfo')).toMatchObject([{ isLogout: true }])
  })

  it.each([
    ['updateAllInfo', '/1/clouddrive/member'],
    ['fetchMemberInfo', '/1/clouddrive/member'],
  ] as const)('keeps the user signed out if %s gets its answer after the sign-out', async (refresh, path) => {
    const answer = service[path]
    const { promise, resolve } = Promise.withResolvers<unknown>()
    service[path] = promise
    const late = store.dispatch.user[refresh]()
    await settle(store.dispatch.user.logout('manual'))
    done = []
    resolve(answer)
    await settle(late)
    expect(store.getState().user).toEqual(store.getInitialState().user)
    expect(done).toEqual([])
    expect(stored).toEqual(new Map())
  })
})

it.each([
  { member_type: 'EXP_VIP', flags: ['isVip', 'isExpVip'] },
  { member_type: 'EXP_SVIP', flags: ['isExpVip'] },
  { member_type: 'SUPER_VIP', flags: ['isSVip'] },
  { member_type: 'Z_VIP', flags: ['isSVip', 'isZVip'] },
  { member_type: 'MINI_VIP', flags: ['isMiniVip'] },
  { member_type: 'FAST_SVIP', flags: [] },
  { member_type: undefined, flags: [] },
])('a member of type $member_type has the flags $flags', ({ member_type, flags }) => {
  const { phoneVerified, surplus, ...all } = getMemberFlags({ member_type, is_real_name: false })
  expect(Object.keys(all).filter(name => all[name as keyof typeof all])).toEqual(flags)
  expect([phoneVerified, surplus]).toEqual([false, 10 * GB])
})
