import { utimes } from 'node:fs/promises'
import { describe, expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import type { TransferKind } from '#shared/transfers/records.ts'
import { until } from '../support/until.ts'
import { sha1 } from './trouble.ts'
import {
  bytes,
  client,
  cloud,
  fault,
  find,
  holdAfterOnePart,
  MIB,
  names,
  openClient,
  plant,
  session,
  signIn,
  someProgress,
  startUserForEachTest,
  upload,
} from './user.ts'

startUserForEachTest()

describe('uploading files to the drive', () => {
  it('a paused upload can be continued after a restart of the client', async () => {
    const content = bytes(20 * MIB)
    const path = await plant('large.bin', content)
    await holdAfterOnePart()
    const [task] = await upload(path)
    await someProgress()
    await client.transfers.call('pause', { kind: 'upload' })
    await client.reaches(task!.id, ETaskStatus.PAUSE)
    await client.transfers.close()
    await cloud.steer.send('DELETE', '/faults')

    await openClient()
    const before = (await client.transfers.call('join')).upload[0]!
    expect(before).toMatchObject({ id: task!.id, status: ETaskStatus.PAUSE })
    await client.transfers.call('resume', { kind: 'upload', ids: [task!.id] })
    await client.reaches(task!.id, ETaskStatus.FINISH)
    expect(names()).toEqual(['large.bin'])
    const { content: stored, size } = find('large.bin')
    expect(size).toBe(content.length)
    expect(stored).toBe(sha1(content))
  })

  it('uploads send no bytes that the service already has', async () => {
    const content = bytes(9 * MIB)
    for (const name of ['first.bin', 'second.bin']) {
      const [task] = await upload(await plant(name, content))
      const { flashFinish } = await client.reaches(task!.id, ETaskStatus.FINISH)
      expect(flashFinish).toBe(name === 'second.bin')
    }
    expect(names()).toEqual(['first.bin', 'second.bin'])
  })

  it('uploads fail with a message when the drive is full', async () => {
    await client.transfers.close()
    await openClient(signIn({ total_capacity: 10 }))
    const [task] = await upload(await plant('too-much.txt', 'more than ten bytes'))
    const { errorInfo } = await client.reaches(task!.id, ETaskStatus.ERROR)
    expect(errorInfo).toMatchObject({ code: 32003, tips: '空间不足' })
    expect(client.events.map(event => event.name)).toContain('cloudNoSpace')
  })
})

it('an upload reports that the user is no longer signed in', async () => {
  await client.transfers.close()
  await openClient({ ...session, cookies: [] })
  await upload(await plant('nobody.txt', 'nobody'))
  await until('the event', () => client.events.some(event => event.name === 'sessionEnded'))
})

it('a request to remove an unknown folder removes no transfers', async () => {
  await upload(await plant('kept.txt', 'kept'))
  await until('the end', () => client.events.some(({ name }) => name === 'finish'))
  await client.transfers.call('remove', { kind: 'upload', folder: 'gone', from: 'complete' })
  expect((await client.transfers.call('join')).upload).toMatchObject([{ name: 'kept.txt' }])
})

it('transfers stay paused after a restart', async () => {
  const path = await plant('waiting.txt', 'waiting')
  await utimes(path, 1, 1)
  await fault('*', { held: true }, 0)
  const [task] = await upload(path)
  const kinds: TransferKind[] = ['upload', 'download']
  await client.transfers.close()
  await openClient()
  const state = await client.transfers.call('join')
  expect(kinds.flatMap(kind => state[kind]).map(({ id, status }) => ({ id, status }))).toEqual([
    { id: task!.id, status: ETaskStatus.PAUSE },
  ])
})
