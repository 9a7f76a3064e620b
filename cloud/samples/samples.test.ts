import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud({ seed: 'default' })
})
afterAll(() => cloud.close())

async function bytes(id: string, start?: number, end?: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of await cloud.files.contents.read(id, start, end)) chunks.push(chunk)
  return Buffer.concat(chunks)
}

describe('sample accounts and their files', () => {
  it('the sample accounts have empty, half-full and full drives', () => {
    const used = cloud.cloud.users.list().map(user => [user.uid, user.use_capacity / user.total_capacity])
    const shares = Object.fromEntries(used.map(([uid, share]) => [uid, Math.round(Number(share) * 100)]))
    expect(shares).toMatchObject({ 1001: 50, 1004: 70, 1005: 90, 1007: 100, 1010: 0 })
    const full = cloud.cloud.users.find('1007')!
    expect(full.use_capacity).toBe(full.total_capacity)
  })

  it('no sample file has a fraction of a byte in its size, which would break its download', () => {
    const { db } = cloud.cloud
    expect(db.all('SELECT recipe, size FROM contents WHERE size <> round(size)')).toEqual([])
  })

  it.each([
    { path: '旅行照片/2019 千岛湖/IMG_20190502_061200.jpg', start: 'ffd8fffe' },
    { path: '音乐/慢车.wav', start: '52494646' },
    { path: '视频/洱海日出.mp4', start: '0000001c' },
    { path: '杂物间/大小不一/正好8兆.bin', start: '00000000' },
  ])('the sample file $path has exactly the size that the drive shows for it', async ({ path, start }) => {
    const row = cloud.files.tree.byPath('1001', path)!
    const whole = await bytes(row.content)
    expect([whole.length, whole.toString('hex', 0, 4)]).toEqual([row.size, start])
    const [from, to] = [Math.min(1_048_000, row.size >> 1), Math.min(3_200_000, row.size - 5)]
    expect((await bytes(row.content, from, to)).equals(whole.subarray(from, to))).toBe(true)
  })
})
