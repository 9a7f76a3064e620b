import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import { mountHungDisk, needHungDisk } from '../../client/workers/test-hung-disk.ts'
import { Stick } from './stick.ts'
import { driveFiles, localFiles } from './trouble.ts'
import {
  bytes,
  client,
  cloud,
  fault,
  find,
  folder,
  plant,
  session,
  startUserForEachTest,
  upload,
} from './user.ts'

startUserForEachTest()

it('other uploads go on while a network share does not answer, and its files are uploaded later', async context => {
  needHungDisk(context)
  const paths: string[] = []
  for (let number = 0; number < 6; number++)
    paths.push(await plant(`source/share/${number}.jpg`, bytes(1000)))
  const disk = mountHungDisk(join(folder, 'source/share'))
  let chosen: ReturnType<typeof upload>
  try {
    chosen = upload(...paths)
    const [other] = await upload(await plant('source/other.txt', 'other'))
    await client.reaches(other!.id, ETaskStatus.FINISH)
    await readFile(import.meta.filename)
    for (const { id } of await chosen) await client.reaches(id, ETaskStatus.ERROR)
  } finally {
    disk.end()
  }
  for (const { id } of await chosen) await client.reaches(id, ETaskStatus.FINISH)
  const names = (files: Map<string, string>) => [...files.values()].sort()
  expect(names(driveFiles(cloud, session.uid))).toEqual(names(await localFiles(join(folder, 'source'))))
})

it('other downloads go on while a network share does not answer', async context => {
  needHungDisk(context)
  const { uid } = session
  await cloud.steer.post('/files', { uid, path: '/album/page.txt', content: 'page' })
  await cloud.steer.post('/files', { uid, path: '/other.txt', content: 'other' })
  const download = async (name: string, savePath: string) => {
    const { fid, file_name, size, file_type } = find(name)
    const infos = [{ fid, file_name, size, file_type }]
    return (await client.transfers.call('createDownloads', { savePath, infos }))[0]!.id
  }
  const share = new Stick(folder, join(folder, 'share'), 10)
  try {
    await fault('*', { held: true }, 0)
    const album = await download('album', join(folder, 'share'))
    await client.transfers.call('pause', { kind: 'download' })
    await client.reaches(album, ETaskStatus.PAUSE)
    await cloud.steer.send('DELETE', '/faults')
    share.unplug()

    const disk = mountHungDisk(join(folder, 'share'))
    try {
      await disk.answerOnce()
      await client.transfers.call('resume', { kind: 'download' })
      const other = await download('other.txt', folder)
      await client.reaches(other, ETaskStatus.FINISH)
      await client.reaches(album, ETaskStatus.ERROR)
      await expect(download('other.txt', join(folder, 'share'))).rejects.toMatchObject({
        tips: '下载目录不存在，请检查磁盘是否已连接',
      })
    } finally {
      disk.end()
    }
    share.plugIn()
    await client.reaches(album, ETaskStatus.FINISH)
  } finally {
    share.remove()
  }
})
