import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { NetworkReturn } from './network-return.ts'

beforeEach(() => {
  vi.useFakeTimers()
  const body = new TextEncoder().encode('{"code":0}')
  configureRequests({
    platform: 'linux',
    http: { request: async () => ({ status: 200, headers: {}, body }) },
  })
})
afterEach(() => void vi.useRealTimers())

it.each([
  { what: 'makes no progress', step: 0, most: 15 },
  { what: 'makes a little progress each time', step: 1, most: 200 },
])('restarts a failing task at most $most times in ten minutes if the task $what', async task => {
  let tries = 0
  const fail = () =>
    networkReturn.failed('upload', [
      { id: 'a', progress: tries * task.step, errorInfo: { code: 'ECONNRESET' } } as TaskRecord,
    ])
  const networkReturn = new NetworkReturn(() => {
    tries++
    fail()
    return true
  })
  fail()
  await vi.advanceTimersByTimeAsync(600_000)
  networkReturn.close()
  expect(tries).toBeLessThanOrEqual(task.most)
  expect(tries).toBeGreaterThan(task.most * 0.7)
})
