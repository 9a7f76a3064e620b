import { describe, expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import { until } from '../support/until.ts'
import {
  add,
  client,
  cloud,
  fault,
  names,
  openClient,
  plant,
  restart,
  root,
  rowOf,
  session,
  startUserForEachTest,
  throwAwayFolder,
  uploads,
} from './user.ts'

startUserForEachTest()

describe('a backup after a deletion in the drive', () => {
  it.each(['the next change', 'the next start'])(
    'uploads a folder again with %s after it was deleted in the drive',
    async when => {
      await plant('a.txt')
      await plant('sub/b.txt')
      await add()
      await client.stands(ETaskStatus.FINISH)
      await throwAwayFolder()
      expect(names()).toEqual([])
      if (when === 'the next start') await restart()
      else await plant('a.txt', 'another')
      await until('all files', () => names().length === 2)
      expect(names()).toEqual(['work/a.txt', 'work/sub/b.txt'])
      await client.stands(ETaskStatus.FINISH)
      await restart()
      await client.stands(ETaskStatus.FINISH)
      expect(uploads()).toBe(4)
    },
  )
})

describe('a backup after errors in the drive', () => {
  it.each([
    { why: 'small', size: 1 },
    { why: 'large', size: 9e6 },
  ])(
    'a backup recovers when a $why file loses its folder in the drive during the upload',
    async ({ size }) => {
      await plant('a.txt')
      await add()
      await client.stands(ETaskStatus.FINISH)
      const finish = '/1/clouddrive/file/upload/finish'
      await fault(finish, { drop: 'before' }, 0)
      const before = cloud.cloud.server.requests.length
      await plant('b.bin', new Uint8Array(size).fill(5))
      const isSent = () => cloud.cloud.server.requests.slice(before).some(({ url }) => url.includes(finish))
      await until('the file to be sent', isSent)
      await throwAwayFolder()
      await cloud.steer.send('DELETE', '/faults')
      await until('all files', () => names().length === 2)
      await client.stands(ETaskStatus.FINISH)
    },
  )

  it('a backup uploads a file again if its folder in the drive was deleted before the client learned that the file had arrived', async () => {
    const finish = '/1/clouddrive/file/upload/finish'
    await fault(finish, { drop: 'after' }, 0)
    await plant('a.txt', 'only here')
    await add()
    await until('the file in the drive', () => names().length === 1)
    await client.transfers.close()
    await throwAwayFolder()
    await cloud.steer.send('DELETE', '/faults')
    await openClient()
    await until('the file in the drive again', () => names().length === 1)
    await client.stands(ETaskStatus.FINISH)
  })

  it('a backup continues when the service sends invalid settings for another backup', async () => {
    await plant('a.txt')
    await add()
    await client.stands(ETaskStatus.FINISH)
    const path = '/1/clouddrive/pc/backup/setting'
    const { body } = await cloud.signIn({ uid: session.uid }).get(path)
    body.data.backup_content.unshift(null, {
      backup_type: 'QQ',
      backup_dirs: null,
      dir_fid_map: null,
      ext: null,
    })
    await fault(path, { body: JSON.stringify(body) }, 0)
    await restart()
    expect((await client.stands(ETaskStatus.FINISH)).path).toBe(root)
  })

  it('a backup recovers when the service has forgotten its folder', async () => {
    await plant('a.txt')
    await add()
    await client.stands(ETaskStatus.FINISH)
    cloud.cloud.db.run('UPDATE backup_dirs SET active = 0')
    await plant('b.txt')
    await until('the second file', () => rowOf('b.txt'))
  })
})
