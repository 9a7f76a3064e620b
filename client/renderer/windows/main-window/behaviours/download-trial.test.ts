import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { stubLocalStorage } from '../../../foundation/test-storage.ts'
import { dispatch, store } from '../../../store/index.ts'
import { showDesktopNotification } from '../notices/show-desktop-notification.ts'
import { followDownloadTrial } from './download-trial.ts'

vi.mock('../notices/show-desktop-notification.ts', () => ({ showDesktopNotification: vi.fn() }))

const running = (instSpeed: number) =>
  dispatch.downloadTask.setTasks([{ id: 'a', status: ETaskStatus.RUNNING, instSpeed } as TaskRecord])
const notices = () => vi.mocked(showDesktopNotification).mock.calls.map(([notice]) => notice)

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 22) })
  stubLocalStorage()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('offers a trial once a day, and shows the highest speed when it ends', () => {
  followDownloadTrial()
  dispatch.downloadTask.updatePrivilege({ isShowEntry: true })
  running(1024)
  running(2048)
  expect(notices()).toEqual([{ type: 'speedupDownloadHasPrivilege' }])
  vi.advanceTimersByTime(3 * 3_600_000)
  running(1024)
  expect(notices()).toHaveLength(2)

  dispatch.downloadTask.updatePrivilege({ isShowEntry: false, isInPrivilege: true, duration: 3 })
  const left = []
  for (const speed of [3, 9, 5]) {
    running(speed * 1024 ** 2)
    vi.advanceTimersByTime(1000)
    left.push(store.getState().downloadTask.privilege.duration)
  }
  expect(left).toEqual([2, 1, 0])
  expect(notices().at(-1)).toEqual({ type: 'speedupDownloadEndPrivilege', holderMap: { maxSpeed: '9MB' } })
  vi.advanceTimersByTime(10_000)
  expect(notices()).toHaveLength(3)
  expect(store.getState().downloadTask.privilege).toMatchObject({
    isInPrivilege: false,
    isEndPrivilege: true,
  })
})

it('offers no trial if the client cannot store the time of the offer', () => {
  vi.mocked(showDesktopNotification).mockClear()
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  dispatch.downloadTask.updatePrivilege({ isShowEntry: true })
  running(1024)
  running(2048)
  expect(notices()).toEqual([])
})
