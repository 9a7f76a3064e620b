import type { ChildProcess } from 'node:child_process'
import { expect, it, vi } from 'vitest'
import { startTestCloud } from '../testing.ts'
import { Uploader } from '../transfers/testing.ts'
import type { Storage } from './index.ts'

it('requests do not wait for a storage process that was killed while it received connections', async () => {
  const cloud = await startTestCloud()
  try {
    const uploader = new Uploader(cloud.signIn())
    const { data } = await uploader.announce('parts', 'large', { length: 9 * 1024 ** 2 })
    // The first connection waits until all transfer processes have started.
    const address = `${data['upload_url']}/`
    await uploader.caller.get(address)
    const { lanes: all }: Storage = Reflect.get(cloud.transfers.uploads, 'storage')
    const lanes: ChildProcess[] = [...Reflect.get(all, 'lanes')]
    const [lane] = lanes as [ChildProcess]
    lane.kill('SIGSTOP')
    let answered = 0
    const calls = Array.from({ length: 10 * lanes.length }, async () => {
      await cloud.signIn().get(address)
      answered++
    })
    const ends = Promise.allSettled(calls)
    await vi.waitFor(() => expect(answered).toBe(10 * (lanes.length - 1)))
    lane.kill('SIGKILL')
    expect((await ends).filter(({ status }) => status === 'rejected')).toHaveLength(10)
  } finally {
    await cloud.close()
  }
})
