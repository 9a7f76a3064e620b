import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { defaultSettingGlobal } from '#shared/user-preference.ts'
import { defaultBackupPreference, Stores } from './stores.ts'

let userData: string
let sent: [channel: string, payload: any][]
const errors: string[] = []
const log = { log() {}, warn() {}, error: (...args: unknown[]) => void errors.push(args.join(' ')) }
const open = () =>
  new Stores({
    userData,
    downloads: '/home/user/下载',
    log,
    broadcast: (...message) => void sent.push(message),
  })

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'stores-'))
  sent = []
  errors.length = 0
})
afterEach(() => rmSync(userData, { recursive: true, force: true }))

const file = (name: string) => join(userData, name)

it('merges the changes of two windows, and keeps them after a restart', async () => {
  const stores = open()
  expect(stores.getUserPreference()).toEqual({
    ...defaultSettingGlobal,
    downloadPosition: { where: '/home/user/下载', enable: false },
  })
  stores.setUserPreference({ permissionSwitch: { notificationEnable: false } })
  stores.setUserPreference({
    permissionSwitch: { floatingWinEnable: false },
    uploadPosition: { where: [{ fid: '1', name: 'a' }] },
  })
  stores.setUserPreference({ uploadPosition: { where: [] } })
  await stores.flush()
  const expected = {
    ...defaultSettingGlobal,
    downloadPosition: { where: '/home/user/下载', enable: false },
    permissionSwitch: {
      ...defaultSettingGlobal.permissionSwitch,
      notificationEnable: false,
      floatingWinEnable: false,
    },
  }
  expect(open().getUserPreference()).toEqual(expected)
  expect(sent.at(-1)).toEqual(['user:preference:change', expected])
})

it('fills in default values for missing settings about links, but not for missing permission settings', () => {
  const stored = {
    permissionSwitch: { notificationEnable: false },
    registerUriSchemeSwitch: { magnet: false },
  }
  writeFileSync(file('preference.json'), JSON.stringify({ 'global:setting': stored }))
  expect(open().getUserPreference()).toMatchObject({
    permissionSwitch: { notificationEnable: false },
    registerUriSchemeSwitch: { http: true, magnet: false, ftp: false, thunder: false },
  })
  expect(open().getUserPreference().permissionSwitch).not.toHaveProperty('floatingWinEnable')
})

it('keeps separate backup settings for each account', async () => {
  const stores = open()
  stores.setBackupPreference({ notice: { enable: false } })
  expect(sent).toEqual([['backup:preference:change', { notice: { enable: false } }]])
  expect(stores.getBackupPreference()).toBeUndefined()
  for (const uid of ['u1', 'u2']) {
    stores.userInfoHolder.updateUserInfo({ uid })
    expect(stores.getBackupPreference()).toEqual(defaultBackupPreference)
    stores.setBackupPreference({ qqBackup: { setting: { path: `/${uid}` } } })
  }
  stores.userInfoHolder.updateUserInfo({ uid: '../preference' })
  expect(stores.getBackupPreference()).toBeUndefined()
  await stores.flush()
  const again = open()
  again.userInfoHolder.updateUserInfo({ uid: 'u1' })
  expect(again.getBackupPreference()!['qqBackup']).toEqual({ enable: false, setting: { path: '/u1' } })
})

it.each(['{"global:setting": {"debugMode"', '[]', ''])('renames an unreadable file: %j', async content => {
  writeFileSync(file('preference.json'), content)
  const stores = open()
  stores.setUserDebugMode()
  await stores.flush()
  expect(open().checkUserDebugMode()).toBe(true)
  const aside = readdirSync(userData).find(name => name.includes('unreadable'))
  expect(readFileSync(file(aside!), 'utf8')).toBe(content)
})

it('stores the last of many quick changes when the client quits', async () => {
  const { kvStore } = open()
  for (let i = 0; i < 100; i++) {
    kvStore.set('count', i)
    if (i % 10 === 0) await new Promise(resolve => setImmediate(resolve))
  }
  await kvStore.flush()
  expect(JSON.parse(readFileSync(file('config.json'), 'utf8'))).toEqual({ count: 99 })
  expect(readdirSync(userData)).toEqual(['config.json'])
})

// Writing to /dev/full fails in the same way as writing to a full disk.
it('reports a full disk, and stores everything when there is space again', async () => {
  writeFileSync(file('config.json'), '{"old": 1}')
  const { kvStore } = open()
  symlinkSync('/dev/full', file('config.json.new'))
  kvStore.set('new', 2)
  await expect(kvStore.flush()).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(errors.join()).toContain('config.json')
  expect(JSON.parse(readFileSync(file('config.json'), 'utf8'))).toEqual({ old: 1 })
  unlinkSync(file('config.json.new'))
  await kvStore.flush()
  expect(JSON.parse(readFileSync(file('config.json'), 'utf8'))).toEqual({ old: 1, new: 2 })
})
