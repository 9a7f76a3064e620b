import { afterEach, beforeEach, expect, it } from 'vitest'
import { EBackupDirState } from '#shared/backup/sniffed.ts'
import type { FolderEvents, Folders } from '../../folders/index.ts'
import { Sniffers } from './sniffers.ts'

let events: FolderEvents
let sniffers: Sniffers
beforeEach(() => {
  const folders = {
    follow(_root: string, _rules: object, given: FolderEvents) {
      events = given
      return { scan() {}, close() {} }
    },
  }
  sniffers = new Sniffers(folders as unknown as Folders, () => {})
  sniffers.update({ desktopBackup: { setting: { path: '/desktop', pathExist: true } } }, [])
})
afterEach(() => sniffers.close())

function find(...paths: string[]): void {
  const column = new Float64Array(paths.length)
  const files = { paths, sizes: column, mtimes: column, ctimes: column, birthtimes: column, inos: column }
  events.files(files, false)
}
const rows = () => sniffers.list('desktop', { from: 0, count: 9 }, () => undefined).rows

it('keeps the list of files complete while their folder is scanned again', () => {
  const names = () => rows().map(({ name }) => name)
  events.scanning()
  find('a', 'b')
  events.scanned([], [], 0)
  events.scanning()
  expect(names()).toEqual(['a', 'b'])
  find('b', 'c')
  events.scanned([], [], 0)
  expect(names()).toEqual(['b', 'c'])
})

it('lists folders without files, until they are removed', () => {
  const listed = () => rows().map(({ name, inside }) => [name, inside?.dirs, inside?.files])
  const findFolders = (...paths: string[]) => events.folders!(paths.map(path => ({ path, mtimeMs: 0 })))
  find('a/x', 'a/b/y', 'empty')
  // The file "empty" was replaced by a folder.
  findFolders('a', 'a/b', 'a/c', 'empty')
  expect(listed()).toEqual([
    ['a', 2, 1],
    ['empty', 0, 0],
  ])
  events.gone(['empty', 'a/b'])
  expect(listed()).toEqual([['a', 1, 1]])
  const state = () => sniffers.list('desktop', { from: 0, count: 9 }, () => undefined).state
  events.gone(['a/x'])
  events.scanned([], [], 0)
  expect(state()).toBe(EBackupDirState.NORMAL)
  events.gone(['a'])
  expect(state()).toBe(EBackupDirState.EMPTY)
})
