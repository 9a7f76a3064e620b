import { expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { noPrivilege } from '../../../store/transfers/download-privilege.ts'
import { createTaskSummary } from './task-summary.ts'

const task = (id: string, progress: number, more: Partial<TaskRecord> = {}) =>
  ({ id, name: id, progress, status: ETaskStatus.RUNNING, instSpeed: 10, ...more }) as TaskRecord

const state = (uploads: TaskRecord[], downloads: TaskRecord[] = []) =>
  ({
    uploadTask: { tasks: uploads },
    downloadTask: { tasks: downloads, privilege: noPrivilege },
    user: { userInfo: { isSVip: true } },
  }) as unknown as Parameters<ReturnType<typeof createTaskSummary>>[0]

it('shows the progress of one task until it stops, even if other tasks are running', () => {
  const summarise = createTaskSummary()
  const progress = (...args: Parameters<typeof state>) => summarise(state(...args)).taskProgress
  expect(progress([task('a', 0), task('b', 30)], [task('c', 50)])).toBe(30)
  expect(progress([task('a', 10), task('b', 31)])).toBe(31)
  expect(progress([task('a', 12), task('b', 100, { status: ETaskStatus.FINISH })])).toBe(12)
  expect(progress([])).toBe(0)
})

it('counts all running tasks, but lists only the first five', () => {
  const many = Array.from({ length: 5000 }, (_, at) => task(`t${at}`, 1))
  const paused = task('p', 5, { status: ETaskStatus.PAUSE })
  const summary = createTaskSummary()(
    state([paused, ...many], [task('d', 2, { instSpeed: Number.POSITIVE_INFINITY })]),
  )
  expect(summary).toMatchObject({
    uploadNum: 5000,
    downloadNum: 1,
    isRunning: true,
    totalRate: 50_000,
    isSVip: true,
  })
  expect(summary.uploadList!.map(({ id }) => id)).toEqual(['t0', 't1', 't2', 't3', 't4'])
})
