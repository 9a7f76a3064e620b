import { hash, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { HashOrders } from './orders.ts'
import { openNative, openPortable } from './state-hash.ts'
import { ThreadPool } from './thread-pool.ts'

it.each(['sha1', 'md5'] as const)(
  'native code can finish a %s hash that portable code has begun, and the other way round',
  async algorithm => {
    const bytes = randomBytes(1_000_000)
    const ways = [await openNative(algorithm), await openPortable(algorithm)]
    for (const first of ways) {
      for (const second of ways) {
        const beginning = first!(0, '')
        beginning.update(bytes.subarray(0, 640_000))
        const rest = second!(640_000, beginning.state())
        rest.update(bytes.subarray(640_000))
        expect(rest.digest()).toBe(hash(algorithm, bytes))
      }
    }
  },
)

it('the native and the portable MD5 return the same hash for files over 512 MiB', async () => {
  const state = '0123456789abcdef'.repeat(2)
  for (const from of [2 ** 29, 5 * 2 ** 30, 2 ** 40]) {
    const ends = [await openNative('md5'), await openPortable('md5')].map(open => {
      const end = open!(from, state)
      end.update(Buffer.from('end'))
      return end.digest()
    })
    expect(ends[0]).toBe(ends[1])
  }
})

it('the hashing of a long file can be cancelled at once, and does not delay other files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'hash-'))
  const path = join(folder, 'long.bin')
  const [fileSize, partSize] = [8 * 1024 ** 3, 4 * 1024 ** 2]
  writeFileSync(path, '')
  truncateSync(path, fileSize)
  const pool = new ThreadPool<HashOrders>({
    module: new URL('./hash-thread.ts', import.meta.url),
    data: () => ({ algorithm: 'sha1' }),
    most: 1,
  })
  const abort = new AbortController()
  let parts = 0
  const order = { path, fileSize, partSize, from: 0, state: '', end: fileSize }
  const first = Promise.withResolvers<void>()
  const long = pool.run('hash', order, abort.signal, () => {
    parts++
    first.resolve()
  })
  await first.promise
  await pool.run('hash', { ...order, end: partSize }, new AbortController().signal)
  expect(parts).toBeLessThan(fileSize / partSize / 2)
  abort.abort()
  await expect(long).rejects.toMatchObject({ code: 'CANCEL' })
  expect(parts).toBeLessThan(fileSize / partSize / 2)
  await pool.close()
  rmSync(folder, { recursive: true })
})
