import { expect, it } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { getNoticeStatusText, recentlyFinished, runningFirst } from './card-tasks.ts'

const { RUNNING, READY, PAUSE, ERROR, FINISH } = ETaskStatus
const task = (id: string, status: ETaskStatus, more: Partial<TaskRecord> = {}) =>
  ({
    id,
    status,
    taskType: ETaskType.DOWNLOAD,
    nodeType: ETaskNodeType.FILE,
    progress: 37.45,
    instSpeed: 1024 ** 2,
    ...more,
  }) as TaskRecord
const ids = (tasks: readonly TaskRecord[]) => tasks.map(({ id }) => id).join('')

it.each([
  [task('', RUNNING, { remainDownloadTime: 90 }), '下载 - 37.5% 1MB/s 约1分钟', 'running'],
  [task('', RUNNING, { remainDownloadTime: 90, instSpeed: 0 }), '下载 - 37.5% 0B/s', 'running'],
  [task('', RUNNING, { taskType: ETaskType.UPLOAD }), '上传 - 上传中... 37.5% 1MB/s', ''],
  [task('', FINISH), '下载 - 已完成  100%', ''],
  [task('', ERROR, { errorInfo: { tips: '磁盘空间不足' } as any }), '下载 - 磁盘空间不足', 'error'],
  [task('', ERROR), '下载 - 任务异常', 'error'],
  [task('', PAUSE), '下载 - 已暂停', ''],
])('describes the status of a task as "$1"', (task, statusStr, statusClassName) => {
  expect(getNoticeStatusText(task, true)).toEqual({ statusStr, statusClassName })
})

it('the cards show running tasks before all others, and remove a finished task after five seconds', () => {
  expect(ids(runningFirst([task('a', READY), task('b', PAUSE), task('c', RUNNING)]))).toBe('cab')
  const now = 1e6
  const finished = [
    task('a', FINISH, { finishTime: now - 10 }),
    task('b', RUNNING, { finishTime: 0, updateTime: now }),
    task('c', FINISH, { finishTime: now - 20 }),
    task('d', FINISH, { finishTime: now - 5001 }),
  ]
  expect(ids(recentlyFinished(finished, new Set('c'), now))).toBe('a')
})
