import { expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import type { BaseTask } from './base-task.ts'
import { TaskQueue } from './task-queue.ts'

const { NEW, INIT, READY, RUNNING } = ETaskStatus

/** A service that never answers: every task stays in its stage until it is moved by hand. */
function tasksOf(size: number): BaseTask[] {
  return Array.from({ length: 100 }, () => {
    const task = {
      status: NEW as ETaskStatus,
      size,
      isSent: false,
      lookAhead() {},
      async init() {
        task.status = INIT
      },
      async running() {
        task.status = RUNNING
      },
    }
    return task as unknown as BaseTask
  })
}

it.each([
  { what: 'files with many bytes', size: 1024 ** 2, asking: 3, running: 3 },
  { what: 'files of unknown size', size: 0, asking: 3, running: 3 },
  { what: 'files of which some go out in no time', size: 100_000, asking: 13, running: 13 },
  { what: 'small files, which only wait for answers', size: 1000, asking: 15, running: 51 },
])('has few $what at work while the service hangs', ({ size, asking, running }) => {
  const queue = new TaskQueue()
  const tasks = tasksOf(size)
  for (const task of tasks) queue.queueTask(task)
  const count = (status: ETaskStatus) => tasks.filter(task => task.status === status).length
  const fill = () => {
    for (let free = queue.update(); free > 0; free = queue.update()) {
      for (; free > 0; free--) queue.initTask(queue.shift()!)
    }
  }
  fill()
  expect(count(INIT)).toBe(asking)
  for (let round = 0; round < 20; round++) {
    for (const task of tasks) if (task.status === INIT) task.status = READY
    fill()
  }
  expect(count(RUNNING)).toBe(running)
})
