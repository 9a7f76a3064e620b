import { expect, it } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { formatRemainingTime, getStatusText, getTaskButtons } from './task-texts.ts'

const { NEW, RUNNING, PAUSE, FINISH, ERROR } = ETaskStatus
const { UPLOAD, DOWNLOAD, BACKUP } = ETaskType
const { FILE, DIR } = ETaskNodeType
const tips = { tips: '磁盘空间不足' } as TaskRecord['errorInfo']

it.each<[Partial<TaskRecord>, string, string]>([
  [{ status: NEW, taskType: DOWNLOAD }, '等待下载', '暂停下载 取消下载'],
  [{ status: NEW, taskType: UPLOAD, nodeType: DIR }, '等待上传', '暂停 取消'],
  [{ status: NEW, taskType: BACKUP }, '等待扫描', '暂停 取消'],
  [{ status: RUNNING, taskType: UPLOAD, instSpeed: 1_572_864 }, '1.5MB/s', '暂停上传 取消上传'],
  [{ status: RUNNING, taskType: UPLOAD, instSpeed: Number.POSITIVE_INFINITY }, '0B/s', '暂停上传 取消上传'],
  [{ status: PAUSE, taskType: DOWNLOAD, nodeType: DIR }, '已暂停', '继续 取消'],
  [{ status: ERROR, taskType: DOWNLOAD }, '任务异常', '重新下载 取消下载'],
  [
    { status: ERROR, taskType: UPLOAD, ...(tips && { errorInfo: tips }) },
    '磁盘空间不足',
    '重新上传 取消上传',
  ],
  [
    { status: FINISH, taskType: DOWNLOAD, finishTime: new Date(2026, 0, 2, 3, 4).getTime() },
    '2026-01-02 03:04',
    '打开本地文件位置 删除',
  ],
])('a task with %o shows "%s" and the buttons "%s"', (fields, text, buttons) => {
  const task = { nodeType: FILE, ...fields } as TaskRecord
  expect(getStatusText(task)).toBe(text)
  expect(
    getTaskButtons(task, false)
      .map(button => button.text)
      .join(' '),
  ).toBe(buttons)
})

it.each([
  [0, ''],
  [59.9, ' 约59秒'],
  [60, ' 约1分钟'],
  [5400, ' 约1.5小时'],
])('%d remaining seconds are shown as "%s"', (seconds, text) => {
  expect(formatRemainingTime(seconds)).toBe(text)
})
