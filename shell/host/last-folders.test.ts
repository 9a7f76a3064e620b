import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createLastFolders } from './last-folders.ts'
import type { OpenDialogOptions } from './types.ts'

const files: OpenDialogOptions = { properties: ['openFile', 'multiSelections'] }
const folders: OpenDialogOptions = { properties: ['openDirectory', 'multiSelections'] }
const backup: OpenDialogOptions = { properties: ['openDirectory', 'showHiddenFiles'] }
const target: OpenDialogOptions = { properties: ['openDirectory'] }
const DOWNLOADS = '/home/me/Downloads'

it('knows after a restart where files came from and where they went', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'last-folders-'))
  onTestFinished(() => rm(dataDir, { recursive: true }))
  const before = createLastFolders(dataDir, DOWNLOADS)
  expect(await before.startOf(files)).toBe(null)
  await before.keep(files, '/home/me/照片/a.jpg')
  expect(await before.startOf(target)).toBe(DOWNLOADS)
  await before.keep(target, '/home/me/下载')
  await before.keep(backup, '/home/me/照片/2021')

  const after = createLastFolders(dataDir, DOWNLOADS)
  expect(await after.startOf(folders)).toBe('/home/me/照片')
  expect(await after.startOf(target)).toBe('/home/me/下载')

  await writeFile(join(dataDir, 'last-folders.json'), '{"from":')
  expect(await createLastFolders(dataDir, DOWNLOADS).startOf(files)).toBe(null)
})
