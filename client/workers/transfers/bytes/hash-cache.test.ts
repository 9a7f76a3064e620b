import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { LEADS_OUT } from '../../leads-out.ts'
import { AttemptScope } from './attempt.ts'
import { HashCache } from './hash-cache.ts'
import type { HashOrders } from './orders.ts'
import { ThreadPool } from './thread-pool.ts'

it('stores only some of the hashes if a file has very many parts, and computes the others again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'hashes-'))
  const path = join(folder, 'long.bin')
  const [parts, partSize] = [2000, 4096]
  writeFileSync(path, randomBytes(parts * partSize))
  const { size, mtimeMs } = statSync(path)
  const pool = (algorithm: 'sha1' | 'md5') =>
    new ThreadPool<HashOrders>({
      module: new URL('./hash-thread.ts', import.meta.url),
      data: () => ({ algorithm }),
      most: 1,
    })
  const threads = { sha1: pool('sha1'), md5: pool('md5') }
  onTestFinished(async () => {
    await Promise.all([threads.sha1.close(), threads.md5.close()])
    rmSync(folder, { recursive: true })
  })
  const file = { path, name: 'long.bin', size, mtimeMs }

  const first = new HashCache(threads, new AttemptScope(), file, partSize)
  await first.getHashInfo()
  const checkpoint = first.serialize()
  expect(checkpoint.hashMap.length).toBeLessThan(parts / 2)
  expect(checkpoint.hashMap.at(-1)).toMatchObject({ partNum: parts })

  const within = { path: import.meta.dirname, realPath: import.meta.dirname }
  const outside = new HashCache(threads, new AttemptScope(), { ...file, within }, partSize)
  await expect(outside.getHashInfo()).rejects.toMatchObject({ originErr: { code: LEADS_OUT } })

  const second = new HashCache(threads, new AttemptScope(), file, partSize, checkpoint)
  for (const part of [2, 1500, 1501, 1000, parts]) {
    expect(await second.getHashCtx(part)).toBe(await first.getHashCtx(part))
  }
})
