import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing.ts'
import { noise, ok, Uploader } from './testing.ts'

let cloud: TestCloud
let me: Uploader
beforeAll(async () => {
  cloud = await startTestCloud()
  me = new Uploader(cloud.signIn())
})
afterAll(() => cloud.close())

async function download(fid: string, headers: Record<string, string> = {}) {
  const [record] = ok(await me.caller.post('/1/clouddrive/file/download', { fids: [fid] })).data
  return me.caller.send('GET', record.download_url, { headers })
}

it('brings small, large and empty files back as they were', async () => {
  const small = noise(1000, 'small')
  const large = noise(9_000_000, 'large')
  const small_fid = await me.small('a.txt', small)
  expect((await download(small_fid)).bytes.equals(small)).toBe(true)

  const announced = await me.announce('parts', 'b.bin', large)
  const tags = await me.parts(announced, large)
  const answer = await me.complete(announced, tags)
  expect(answer.body).toContain('CompleteMultipartUploadResult')
  const { fid } = ok(await me.finish(announced)).data
  expect(fid).toBe(announced.data['fid'])
  const range = await download(fid, { range: 'bytes=4194000-8388999' })
  expect(range.status).toBe(206)
  expect(range.bytes.equals(large.subarray(4_194_000, 8_389_000))).toBe(true)

  const empty = await me.announce('parts', 'c', Buffer.alloc(0))
  expect(empty.data['finish']).toBe(true)
})
