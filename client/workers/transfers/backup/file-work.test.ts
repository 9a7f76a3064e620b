import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Emitter } from '#shared/emitter.ts'
import { ETaskStatus } from '#shared/enumeration.ts'
import { BizError } from '#shared/errors/biz-error.ts'
import type { BackupHost } from './backup-dir-task.ts'
import { FileWork, type WorkFolder } from './file-work.ts'

/** Those that have begun. */
const tried: string[] = []

vi.mock('./backup-file-task.ts', () => ({
  BackupFileTask: class extends Emitter<{ stage: undefined; update: undefined }> {
    status: ETaskStatus = ETaskStatus.NEW
    readonly relativePath: string
    readonly owner: FileWork
    constructor({ relativePath }: { relativePath: string }, _context: unknown, owner: FileWork) {
      super()
      this.relativePath = relativePath
      this.owner = owner
    }
    async init() {
      this.status = ETaskStatus.INIT
      tried.push(this.relativePath)
      // The service's answer.
      await Promise.resolve()
      this.owner.putBack(this as never, 'space', new BizError({ code: 32003 }))
    }
    pause() {
      this.status = ETaskStatus.PAUSE
    }
    serialize = () => ({})
    destroy() {}
  },
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('tries a full drive again now and then, with one file, also while the user has paused another', async () => {
  const nothing = () => {}
  const folder = { path: '/work', logParams: {}, pace: 'running' }
  const hooks = { ended: nothing, tellTrouble: nothing, touch: nothing }
  const rows = { put: async () => {}, remove: async () => {} }
  const work = new FileWork(
    { ...folder, ...hooks } as unknown as WorkFolder,
    { rows } as unknown as BackupHost,
  )
  work.ledger.accept(['a', 'b', 'c'].map(key => ({ key, size: 1, mtimeMs: 1, ctimeMs: 0, birthtimeMs: 0 })))
  work.pauseOne('a')
  work.planStep()
  await vi.advanceTimersByTimeAsync(1000)
  const first = tried.length
  expect(tried).not.toContain('a')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(tried.length).toBe(first + 1)
})
