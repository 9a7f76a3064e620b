import { chmod, open, stat, utimes, writeFile } from 'node:fs/promises'
import { describe, expect, it } from 'vitest'
import { ETaskStatus } from '#shared/enumeration.ts'
import { until } from '../support/until.ts'
import { hashFile } from './trouble.ts'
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
  someProgress,
  startUserForEachTest,
  upload,
} from './user.ts'

startUserForEachTest()

/** Changes a part of a file and keeps its time, as programs for encrypted containers do. */
async function editSecretly(path: string, position: number, piece: string): Promise<string> {
  const { atime, mtime } = await stat(path)
  const file = await open(path, 'r+')
  await file.write(piece, position)
  await file.close()
  await utimes(path, atime, mtime)
  return hashFile(path)
}

describe('uploads of changed files', () => {
  it('uploads send the current version of a file that has changed during a pause', async () => {
    const path = await plant('notes.txt', bytes(12 * MIB))
    await fault('*', { rate: 200_000 }, 0)
    const [task] = await upload(path)
    await client.reaches(task!.id, ETaskStatus.RUNNING)
    await client.transfers.call('pause', { kind: 'upload' })
    await cloud.steer.send('DELETE', '/faults')
    await writeFile(path, 'short now')
    await client.transfers.call('resume', { kind: 'upload' })
    expect(await client.reaches(task!.id, ETaskStatus.FINISH)).toMatchObject({ size: 9 })
    expect(find('notes.txt').size).toBe(9)
  })

  it.each([
    { what: 'an edit that kept the old time of the file', edit: true },
    { what: 'a change of its access rights alone', edit: false },
  ])('uploads never mix two versions of a file after $what', async ({ edit }) => {
    const path = await plant('container.bin', bytes(24 * MIB))
    // One of the two cases edits the file and then restores its old time. Only a time in whole seconds can be restored
    // exactly, so the file gets such a time here.
    await utimes(path, 1_700_000_000, 1_700_000_000)
    let content = await hashFile(path)
    await holdAfterOnePart()
    const [task] = await upload(path)
    await someProgress()
    await client.transfers.call('pause', { kind: 'upload' })
    await client.reaches(task!.id, ETaskStatus.PAUSE)
    if (edit) content = await editSecretly(path, 100, 'another beginning')
    else await chmod(path, 0o600)
    await cloud.steer.send('DELETE', '/faults')
    await client.transfers.call('resume', { kind: 'upload' })
    await client.reaches(task!.id, ETaskStatus.FINISH)
    expect(find('container.bin').content).toBe(content)
    // The parts that were sent before are still used if the file is the same.
    const uploads = cloud.cloud.db.all('SELECT * FROM uploads WHERE uid = ?', session.uid)
    expect(uploads).toHaveLength(edit ? 2 : 1)
  })

  it.each([12 * MIB, 5 * MIB])('an upload of %i bytes sends the latest version of a file', async size => {
    const path = await plant('busy.bin', bytes(size))
    await utimes(path, 1_700_000_000, 1_700_000_000)
    await fault('*', { rate: 200_000 }, 0)
    const [task] = await upload(path)
    await client.reaches(task!.id, ETaskStatus.RUNNING)
    await new Promise(done => setTimeout(done, 300))
    const content = await editSecretly(path, 100, 'another beginning')
    await cloud.steer.send('DELETE', '/faults')
    await client.reaches(task!.id, ETaskStatus.FINISH)
    expect(names()).toEqual(['busy.bin'])
    expect(find('busy.bin').content).toBe(content)
  })

  it('an upload sends the latest version of a file that changes during the first request to the service', async () => {
    const path = await plant('busy.bin', bytes(MIB))
    await utimes(path, 1_700_000_000, 1_700_000_000)
    await fault('/1/clouddrive/file/formupload/pre', { held: true })
    const [task] = await upload(path)
    await until('its announcement', () => cloud.cloud.server.faults.rules.length === 0)
    const content = await editSecretly(path, 100, 'another beginning')
    await cloud.steer.send('DELETE', '/faults')
    await client.reaches(task!.id, ETaskStatus.FINISH)
    expect(find('busy.bin').content).toBe(content)
  })

  it.each([
    { size: 5, call: 'upload/finish' },
    { size: 12 * MIB, call: 'upload/finish' },
    // The drive already has these bytes. So the first request creates the file, and no bytes are sent.
    { size: 5, call: 'formupload/pre' },
    { size: 0, call: 'upload/pre' },
  ])(
    'a changed file of $size bytes replaces its old version in the drive, even if the answer to "$call" was lost',
    async ({ size, call }) => {
      const content = bytes(size)
      if (call === 'formupload/pre') cloud.files.contents.add(Buffer.from(content))
      await fault(`/1/clouddrive/file/${call}`, { drop: 'after' }, 3)
      const path = await plant('edited.txt', content)
      await utimes(path, 1_700_000_000, 1_700_000_000)
      const [task] = await upload(path)
      await client.reaches(task!.id, ETaskStatus.ERROR)
      await client.transfers.close()
      const edited = await editSecretly(path, 0, 'as it')
      await openClient()
      await client.transfers.call('resume', { kind: 'upload', ids: [task!.id] })
      await client.reaches(task!.id, ETaskStatus.FINISH)
      expect(names()).toEqual(['edited.txt'])
      expect(find('edited.txt').content).toBe(edited)
    },
  )

  it.each([
    { size: 5, road: '/1/clouddrive/file/formupload/pre' },
    { size: 9 * MIB, road: '/1/clouddrive/file/update/hash' },
  ])(
    'a file of $size bytes is uploaded again if it changes before the service confirms the upload',
    async ({ size, road }) => {
      const known = bytes(size)
      cloud.files.contents.add(Buffer.from(known))
      const path = await plant('known.bin', known)
      await fault(road, { held: true })
      const [task] = await upload(path)
      await until('the former content in the drive', () => names().length > 0)
      await writeFile(path, 'written meanwhile')
      await cloud.steer.send('DELETE', '/faults')
      await client.reaches(task!.id, ETaskStatus.FINISH)
      expect(names()).toEqual(['known.bin'])
      expect(find('known.bin').content).toBe(await hashFile(path))
    },
  )
})
