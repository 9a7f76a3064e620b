import { expect, it } from 'vitest'
import type { FolderEvents, Folders } from '../../folders/index.ts'
import { Sniffers } from './sniffers.ts'

it('keeps the list of files complete while their folder is scanned again', () => {
  let events!: FolderEvents
  const folders = {
    follow(_root: string, _rules: object, given: FolderEvents) {
      events = given
      return { scan() {}, close() {} }
    },
  }
  const sniffers = new Sniffers(folders as unknown as Folders, () => {})
  sniffers.update({ desktopBackup: { setting: { path: '/desktop', pathExist: true } } }, [])
  const find = (...paths: string[]) => {
    const column = new Float64Array(paths.length)
    const files = { paths, sizes: column, mtimes: column, ctimes: column, birthtimes: column, inos: column }
    events.files(files, false)
  }
  const names = () =>
    sniffers.list('desktop', { from: 0, count: 9 }, () => undefined).rows.map(({ name }) => name)
  events.scanning()
  find('a', 'b')
  events.scanned([], [])
  events.scanning()
  expect(names()).toEqual(['a', 'b'])
  find('b', 'c')
  events.scanned([], [])
  expect(names()).toEqual(['b', 'c'])
  sniffers.close()
})
