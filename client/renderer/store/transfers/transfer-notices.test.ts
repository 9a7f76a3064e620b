import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { bindToast } from '../../foundation/toast.ts'
import '../index.ts'
import { closeTransfers } from './transfer-link.ts'
import {
  downloadNotifier,
  provideTransferNotices,
  tellFailures,
  tellFinished,
  uploadNotifier,
} from './transfer-notices.ts'

const { RUNNING, PAUSE, FINISH, ERROR } = ETaskStatus
let told: string[]

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['performance'] })
  told = []
  provideTransferNotices(({ type, content, description = '' }) => {
    told.push([type, content, description].filter(Boolean).join(' '))
  })
  const toast = (text: string) => told.push(text)
  bindToast({ success: toast, error: toast })
})
afterEach(() => vi.useRealTimers())

const task = (name: string, status: ETaskStatus, more: Partial<TaskRecord> = {}) =>
  ({
    id: name,
    name,
    status,
    nodeType: ETaskNodeType.FILE,
    taskType: ETaskType.DOWNLOAD,
    instSpeed: 0,
    avgSpeed: 0,
    ...more,
  }) as TaskRecord
const refused = (name: string, code: number) =>
  task(name, ERROR, { taskType: ETaskType.UPLOAD, errorInfo: { code, tips: '空间不足' } as any })

it('tells of finished files once, when nothing of their kind waits any more', () => {
  tellFinished([task('a', FINISH), task('folder', FINISH, { nodeType: ETaskNodeType.DIR })])
  tellFinished([task('b', FINISH), task('c', FINISH, { taskType: ETaskType.UPLOAD })])
  for (const status of [RUNNING, PAUSE]) downloadNotifier.updateStatus([task('d', status)])
  expect(told).toEqual([])
  downloadNotifier.updateStatus([task('d', ERROR)])
  uploadNotifier.updateStatus([])
  downloadNotifier.updateStatus([])
  expect(told).toEqual(['downloadFinish 已成功下载2个文件', 'uploadFinish c'])
})

it('tells nobody what a user who has signed out had waited for', () => {
  tellFinished([task('a', FINISH), task('b', FINISH, { taskType: ETaskType.UPLOAD })])
  closeTransfers()
  uploadNotifier.updateStatus([])
  downloadNotifier.updateStatus([])
  expect(told).toEqual([])
})

it('a full drive is told once in a while, however many files it refuses', () => {
  vi.advanceTimersByTime(10_000)
  tellFailures(store, [refused('a', 32003), refused('b', 32003)])
  vi.advanceTimersByTime(4000)
  tellFailures(store, [refused('c', 32003)])
  vi.advanceTimersByTime(4000)
  tellFailures(store, [refused('d', 32003)])
  const notices = ['a', 'c', 'd'].map(name => `uploadError ${name} 空间不足`)
  expect(told).toEqual(['网盘空间不足，请清理文件后重试', ...notices])
  told = []
  tellFailures(store, [refused('too large', 32004), refused('e', 14015)])
  expect(told).toEqual(['文件大小超限，无法上传', 'uploadError e 空间不足'])
  vi.advanceTimersByTime(5000)
  store.dispatch.user.SET_STATE({ userInfo: { isZVip: true } })
  told = []
  tellFailures(store, [refused('too large', 32004)])
  expect(told).toEqual(['uploadError too large 空间不足'])
})

it('an outage is told once, however many files fail in it one after the other, and hides no other failure', () => {
  const failed = (name: string, code: unknown, tips: string) =>
    task(name, ERROR, { taskType: ETaskType.UPLOAD, errorInfo: { code, tips } as any })
  const outage = (name: string) => failed(name, 'ECONNREFUSED', '网络异常')
  for (const name of ['a', 'b', 'c']) {
    vi.advanceTimersByTime(40_000)
    tellFailures(store, [outage(name)])
  }
  tellFailures(store, [outage('d'), failed('e', 'ENOENT', '本地文件不存在')])
  vi.advanceTimersByTime(150_000)
  tellFailures(store, [outage('f'), outage('g')])
  expect(told).toEqual(['uploadError a 网络异常', 'uploadError e 本地文件不存在', 'uploadError f 网络异常'])
})
