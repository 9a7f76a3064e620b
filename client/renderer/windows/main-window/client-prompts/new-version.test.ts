import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ClientVersionConfig } from '../../../api/client-config.ts'
import { stubLocalStorage } from '../../../foundation/test-storage.ts'
import { countAlert, isAlertDue, newVersionFor } from './new-version.ts'

const alert = { system: 'others', bgImg: 'p.svg', titleImg: '', descText: ' 更快 \r\n\n更稳' }
const config = {
  ...{ version: '1.10.0', needUpgradeVersion: '1.9.0', maxAlertTimes: 2 },
  ...{ winInstallerUrl: 'deb', macDmgUrl: 'x64', macArm64DmgUrl: 'arm64' },
  upgradeAlertModal: [alert, { ...alert, system: 'mac_arm64' }, { ...alert, system: 'mac_x64' }],
} as unknown as ClientVersionConfig

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 31, 12) })
  stubLocalStorage()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('announces only newer versions, and only to clients that should be updated', () => {
  const isDue = (client: string, changes: object = {}) => isAlertDue({ ...config, ...changes }, client)
  expect(isDue('1.8.8')).toBe(true)
  expect(isDue('1.9.0')).toBe(true)
  expect(isDue('1.9.1')).toBe(false)
  expect(isDue('1.10.0', { needUpgradeVersion: '2.0.0' })).toBe(false)
  expect(isDue('1.8.8', { version: '' })).toBe(false)
  expect(isDue('1.8.8', { needUpgradeVersion: '' })).toBe(false)
  expect(isDue('1.8.8', { maxAlertTimes: 0 })).toBe(false)
  expect(isDue('')).toBe(false)
})

it('announces a new version only as many times a day as configured', () => {
  expect([countAlert('1.10.0'), countAlert('1.10.0')]).toEqual([1, 2])
  expect(localStorage.getItem('UpgradeAlertModal')).toBe('20260131:1.10.0:2')
  expect(isAlertDue(config, '1.8.8')).toBe(false)
  expect(isAlertDue({ ...config, version: '1.11.0' }, '1.8.8')).toBe(true)
  vi.setSystemTime(new Date(2026, 1, 1, 0, 1))
  expect(isAlertDue(config, '1.8.8')).toBe(true)
})

it('gives each operating system its own texts and download address', () => {
  expect(newVersionFor(config, 'others')).toEqual({
    ...{ version: '1.10.0', lines: ['更快', '更稳'], picture: 'p.svg', address: 'deb' },
  })
  expect(newVersionFor(config, 'mac_arm64')?.address).toBe('arm64')
  expect(newVersionFor(config, 'mac_x64')?.address).toBe('x64')
  expect(newVersionFor(config, 'windows')).toBeUndefined()
  expect(newVersionFor({ ...config, winInstallerUrl: '' }, 'others')).toBeUndefined()
})
