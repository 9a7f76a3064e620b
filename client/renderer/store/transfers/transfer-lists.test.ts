import { expect, it } from 'vitest'
import { ETaskNodeType, ETaskStatus } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { addNew, listTasks, mergeChanges } from './transfer-lists.ts'

const { NEW, RUNNING, PAUSE, FINISH } = ETaskStatus

/** Makes a task. Its id is the number `createTime`, written as text. */
const task = (createTime: number, status: ETaskStatus, more: Partial<TaskRecord> = {}) =>
  ({ id: String(createTime), createTime, status, nodeType: ETaskNodeType.FILE, ...more }) as TaskRecord
const folder = (createTime: number, more: Partial<TaskRecord>) =>
  task(createTime, RUNNING, { nodeType: ETaskNodeType.DIR, ...more })
const ids = (tasks: readonly TaskRecord[]) => tasks.map(({ id }) => id).join(' ')

const lists = listTasks([
  task(1, FINISH, { finishTime: 50 }),
  task(2, RUNNING),
  task(3, PAUSE),
  task(4, FINISH, { finishTime: 40 }),
  folder(5, { finishNum: 0 }),
  folder(6, { finishNum: 2, finishTime: 0, updateTime: 45 }),
])

it('sorts unfinished tasks by creation and finished tasks by their end, and lists a partly finished folder under both', () => {
  expect(ids(lists.tasks)).toBe('6 5 3 2')
  expect(ids(lists.completeTasks)).toBe('1 6 4')
})

it.each([
  {
    why: 'a file is finished',
    changed: [task(2, FINISH, { finishTime: 60 })],
    tasks: '6 5 3',
    complete: '2 1 6 4',
  },
  { why: 'a task is added', changed: [task(7, NEW)], tasks: '7 6 5 3 2', complete: '1 6 4' },
  { why: 'tasks are removed', removed: ['3', '4', '9'], tasks: '6 5 2', complete: '1 6' },
  {
    why: 'another file of a folder is finished',
    changed: [folder(6, { finishNum: 3, finishTime: 0, updateTime: 70 })],
    tasks: '6 5 3 2',
    complete: '6 1 4',
  },
  {
    why: 'the finished files of a folder are cleared',
    changed: [folder(6, { finishNum: 0 })],
    tasks: '6 5 3 2',
    complete: '1 4',
  },
])('keeps the order when $why', ({ changed = [], removed = [], tasks, complete }) => {
  const next = mergeChanges(lists, { changed, removed, running: true })
  expect([ids(next.tasks), ids(next.completeTasks)]).toEqual([tasks, complete])
  for (const record of changed) {
    expect([...next.tasks, ...next.completeTasks].filter(({ id }) => id === record.id)).toContain(record)
  }
})

it('returns the same list if nothing in it has changed, and ignores older records of known tasks', () => {
  const next = mergeChanges(lists, { changed: [task(3, RUNNING)], removed: [], running: true })
  expect(next.completeTasks).toBe(lists.completeTasks)
  expect(mergeChanges(lists, { changed: [], removed: ['9'], running: true })).toBe(lists)
  expect(ids(addNew(lists, [task(1, NEW), task(8, NEW)]).tasks)).toBe('8 6 5 3 2')
})
