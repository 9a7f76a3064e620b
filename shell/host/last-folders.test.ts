import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createLastFolders } from './last-folders.ts'
import type { OpenDialogOptions } from './types.ts'

const files: OpenDialogOptions = { properties: ['openFile', 'multiSelections'] }
const folders: OpenDialogOptions = { properties: ['openDirectory', 'multiSelections'] }
const backup: OpenDialogOptions = { properties: ['openDirectory', 'showHiddenFiles'] }
const target: OpenDialogOptions = { properties: ['openDirectory'] }

it('remembers the last folders for choosing and for saving files, also after a restart', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'last-folders-'))
  onTestFinished(() => rm(dataDir, { recursive: true }))
  const downloads = join(dataDir, 'home', 'Downloads')
  const before = createLastFolders(dataDir, downloads)
  expect(await before.startOf(files)).toBe(null)
  await before.keep(files, '/home/me/照片/a.jpg')
  expect(await before.startOf(target)).toBe(downloads)
  expect(await readdir(join(dataDir, 'home'))).toEqual(['Downloads'])
  await before.keep(target, '/home/me/下载')
  await before.keep(backup, '/home/me/照片/2021')

  const after = createLastFolders(dataDir, downloads)
  expect(await after.startOf(folders)).toBe('/home/me/照片')
  expect(await after.startOf(target)).toBe('/home/me/下载')

  await writeFile(join(dataDir, 'last-folders.json'), '{"from":')
  expect(await createLastFolders(dataDir, downloads).startOf(files)).toBe(null)
})
