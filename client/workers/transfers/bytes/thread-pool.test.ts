import { hash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { mountHungDisk, needHungDisk } from '../../test-hung-disk.ts'
import type { HashThreadData } from './hash-thread.ts'
import type { HashOrders } from './orders.ts'
import { ThreadPool } from './thread-pool.ts'

test('a thread ends only after it had no work for a while, and new work starts a new thread', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let started = 0
  const pool = new ThreadPool<HashOrders>({
    module: new URL('./hash-thread.ts', import.meta.url),
    data: (): HashThreadData => {
      started++
      return { algorithm: 'md5', filePort: undefined }
    },
    most: 1,
  })
  onTestFinished(async () => {
    vi.useRealTimers()
    await pool.close()
  })
  const path = import.meta.filename
  const bytes = await readFile(path)
  const run = () => {
    const order = { path, fileSize: bytes.length, partSize: 4096, from: 0, state: '', end: bytes.length }
    return pool.run('hash', order, new AbortController().signal)
  }

  const first = run()
  vi.advanceTimersByTime(60_000)
  expect(await first).toBe(hash('md5', bytes))
  await run()
  expect(started).toBe(1)

  vi.advanceTimersByTime(60_000)
  expect(await run()).toBe(hash('md5', bytes))
  expect(started).toBe(2)
})

test('if a disk does not answer, the thread pool can still read other files and close', async context => {
  needHungDisk(context)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const disk = mountHungDisk()
  onTestFinished(() => {
    disk.end()
    vi.useRealTimers()
  })
  const pool = new ThreadPool<HashOrders>({
    module: new URL('./hash-thread.ts', import.meta.url),
    data: (): HashThreadData => ({ algorithm: 'md5', filePort: undefined }),
    most: 1,
  })
  const file = import.meta.filename
  const bytes = await readFile(file)
  const run = (path: string) => {
    const order = { path, fileSize: bytes.length, partSize: 4096, from: 0, state: '', end: bytes.length }
    return pool.run('hash', order, new AbortController().signal)
  }
  const failures: unknown[] = []
  for (const path of [`${disk.place}/a`, file]) run(path).catch(({ code }) => failures.push(code))
  const later = () => {
    vi.advanceTimersByTime(5000)
    return failures
  }
  await expect.poll(later).toEqual(['DiskSilent', 'WORKER_FAIL'])
  expect(await run(file)).toBe(hash('md5', bytes))
  await pool.close()
})
