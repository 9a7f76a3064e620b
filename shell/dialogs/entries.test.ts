import { expect, it } from 'vitest'
import type { FolderEntry } from '../page/types.ts'
import { comparison, findTyped, isWanted, sizeText } from './entries.ts'

const entry = (name: string, rest: Partial<FolderEntry> = {}): FolderEntry => ({
  name,
  size: 0,
  mtimeMs: 0,
  ctimeMs: 0,
  birthtimeMs: 0,
  isFile: true,
  isDirectory: false,
  ...rest,
})
const folder = (name: string) => entry(name, { isFile: false, isDirectory: true })
const names = (entries: readonly FolderEntry[]) => entries.map(one => one.name)

it.each([
  { by: 'name', descending: false, order: ['资料', 'a2.txt', 'a10.txt', 'b.zip', '.cache', '.a'] },
  { by: 'name', descending: true, order: ['资料', 'b.zip', 'a10.txt', 'a2.txt', '.cache', '.a'] },
  { by: 'size', descending: true, order: ['资料', 'a10.txt', 'a2.txt', 'b.zip', '.cache', '.a'] },
  { by: 'type', descending: true, order: ['资料', 'b.zip', 'a2.txt', 'a10.txt', '.cache', '.a'] },
] as const)('sorts by $by, descending: $descending', ({ by, descending, order }) => {
  const hidden = [entry('.a'), folder('.cache')]
  const entries = [...hidden, entry('a10.txt', { size: 5 }), entry('b.zip'), folder('资料'), entry('a2.txt')]
  expect(names(entries.sort(comparison({ by, descending })))).toEqual(order)
})

it.each([
  { typed: 'x', cursor: -1, found: '下载' },
  { typed: 'x', cursor: 0, found: 'xyz' },
  { typed: 'xy', cursor: 1, found: 'xyz' },
  { typed: 'lxzp', cursor: -1, found: '旅行照片' },
  { typed: 'I', cursor: 3, found: 'img_1' },
  { typed: 'q', cursor: 0, found: undefined },
])('finds $found when the user types "$typed" at row $cursor of a list', ({ typed, cursor, found }) => {
  const rows = ['下载', 'xyz', '旅行照片', 'img_1'].map(name => entry(name))
  expect(rows[findTyped(rows, typed, cursor)]?.name).toBe(found)
})

it('shows all folders, but only those files whose extension is in the filter', () => {
  const wanted = { files: true, hidden: false, filter: { name: '图片', extensions: ['jpg', '.PNG'] } }
  const all = [folder('资料'), entry('a.JPG'), entry('b.png'), entry('c.txt'), entry('.d.jpg'), entry('jpg')]
  expect(names(all.filter(one => isWanted(one, wanted)))).toEqual(['资料', 'a.JPG', 'b.png'])
})

it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [123 * 1024 ** 2, '123 MB'],
])('shows a size of %i bytes as "%s"', (bytes, text) => expect(sizeText(bytes)).toBe(text))
