import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { bindToast } from '../../foundation/toast.ts'
import '../index.ts'
import { closeTransfers } from './transfer-link.ts'
import {
  addFinished,
  downloadNotifier,
  provideTransferNotices,
  showFailures,
  uploadNotifier,
} from './transfer-notices.ts'

const { RUNNING, PAUSE, FINISH, ERROR } = ETaskStatus
let shown: string[]

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['performance'] })
  shown = []
  provideTransferNotices(({ type, content, description = '' }) => {
    shown.push([type, content, description].filter(Boolean).join(' '))
  })
  const toast = (text: string) => shown.push(text)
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

it('shows one notice for all finished downloads when none is running or paused any more, and another for uploads', () => {
  addFinished([task('a', FINISH), task('folder', FINISH, { nodeType: ETaskNodeType.DIR })])
  addFinished([task('b', FINISH), task('c', FINISH, { taskType: ETaskType.UPLOAD })])
  for (const status of [RUNNING, PAUSE]) downloadNotifier.updateStatus([task('d', status)])
  expect(shown).toEqual([])
  downloadNotifier.updateStatus([task('d', ERROR)])
  uploadNotifier.updateStatus([])
  downloadNotifier.updateStatus([])
  expect(shown).toEqual(['downloadFinish 已成功下载2个文件', 'uploadFinish c'])
})

it('shows no notices for the transfers of a user who has signed out', () => {
  addFinished([task('a', FINISH), task('b', FINISH, { taskType: ETaskType.UPLOAD })])
  closeTransfers()
  uploadNotifier.updateStatus([])
  downloadNotifier.updateStatus([])
  expect(shown).toEqual([])
})

it('shows the message about a full drive only once in a while, even if many uploads fail', () => {
  vi.advanceTimersByTime(10_000)
  showFailures(store, [refused('a', 32003), refused('b', 32003)])
  vi.advanceTimersByTime(4000)
  showFailures(store, [refused('c', 32003)])
  vi.advanceTimersByTime(4000)
  showFailures(store, [refused('d', 32003)])
  const notices = ['a', 'c', 'd'].map(name => `uploadError ${name} 空间不足`)
  expect(shown).toEqual(['网盘空间不足，请清理文件后重试', ...notices])
  shown = []
  showFailures(store, [refused('too large', 32004), refused('e', 14015)])
  expect(shown).toEqual(['文件大小超限，无法上传', 'uploadError e 空间不足'])
  vi.advanceTimersByTime(5000)
  store.dispatch.user.SET_STATE({ userInfo: { isZVip: true } })
  shown = []
  showFailures(store, [refused('too large', 32004)])
  expect(shown).toEqual(['uploadError too large 空间不足'])
})

it('shows one notice for all uploads that fail in a network outage, and still shows other failures', () => {
  const failed = (name: string, code: unknown, tips: string) =>
    task(name, ERROR, { taskType: ETaskType.UPLOAD, errorInfo: { code, tips } as any })
  const outage = (name: string) => failed(name, 'ECONNREFUSED', '网络异常')
  for (const name of ['a', 'b', 'c']) {
    vi.advanceTimersByTime(40_000)
    showFailures(store, [outage(name)])
  }
  showFailures(store, [outage('d'), failed('e', 'ENOENT', '本地文件不存在')])
  vi.advanceTimersByTime(150_000)
  showFailures(store, [outage('f'), outage('g')])
  expect(shown).toEqual(['uploadError a 网络异常', 'uploadError e 本地文件不存在', 'uploadError f 网络异常'])
})
