import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import { mayHangDisk, mountHungDisk } from '../../client/workers/test-hung-disk.ts'
import { Stick } from './stick.ts'
import { driveFiles, localFiles } from './trouble.ts'
import {
  bytes,
  client,
  cloud,
  fault,
  find,
  folder,
  MIB,
  plant,
  session,
  startUserForEachTest,
  upload,
} from './user.ts'

startUserForEachTest()

it.skipIf(!mayHangDisk())(
  'a share that does not answer holds up no other file, and its uploads go on once it is back',
  async () => {
    const paths: string[] = []
    for (let number = 0; number < 8; number++) {
      paths.push(await plant(`source/share/${number}.jpg`, bytes(number % 2 ? 9 * MIB : 1000)))
    }
    await fault('*', { held: true }, 0)
    const tasks = await upload(...paths)
    await client.transfers.call('pause', { kind: 'upload' })
    await client.reaches(tasks.at(-1)!.id, ETaskStatus.PAUSE)
    await cloud.steer.send('DELETE', '/faults')

    const disk = mountHungDisk(join(folder, 'source/share'))
    try {
      await client.transfers.call('resume', { kind: 'upload' })
      const [other] = await upload(await plant('source/other.txt', 'other'))
      await client.reaches(other!.id, ETaskStatus.FINISH)
      // Whatever else this process reads goes through the same few threads.
      await readFile(import.meta.filename)
    } finally {
      disk.end()
    }
    for (const { id } of tasks) await client.reaches(id, ETaskStatus.FINISH)
    const names = (files: Map<string, string>) => [...files.values()].sort()
    expect(names(driveFiles(cloud, session.uid))).toEqual(names(await localFiles(join(folder, 'source'))))
  },
)

it.skipIf(!mayHangDisk())(
  'a folder with such a share in it keeps nothing else waiting while it is read, and goes up once the share is back',
  async () => {
    await plant('source/tree/share/below.txt', 'below')
    await plant('source/tree/beside.txt', 'beside')
    const disk = mountHungDisk(join(folder, 'source/tree/share'))
    let id = ''
    try {
      const [tree] = await upload(join(folder, 'source/tree'))
      id = tree!.id
      const [other] = await upload(await plant('source/other.txt', 'other'))
      await readFile(import.meta.filename)
      await client.reaches(id, ETaskStatus.ERROR)
      await client.reaches(other!.id, ETaskStatus.FINISH)
    } finally {
      disk.end()
    }
    await client.reaches(id, ETaskStatus.FINISH)
    const names = (files: Map<string, string>) => [...files.values()].sort()
    expect(names(driveFiles(cloud, session.uid))).toEqual(names(await localFiles(join(folder, 'source'))))
  },
)

it.skipIf(!mayHangDisk())(
  'files that are chosen while their share does not answer keep nothing else waiting, and go up once it is back',
  async () => {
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
  },
)

it.skipIf(!mayHangDisk())(
  'a folder that is to come down to a share whose server hangs keeps no other download waiting',
  async () => {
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
  },
)
