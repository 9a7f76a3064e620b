import { expect, it } from 'vitest'
import type { DriveFile } from '../../../api/drive-file.ts'
import { type Grouping, groupByDate, linesOf } from './date-groups.ts'

const at = (...date: [number, number, number]) => new Date(date[0], date[1] - 1, date[2], 12).getTime()
const files: DriveFile[] = [
  { fid: 'a', created_at: at(2024, 3, 31) },
  { fid: 'b', created_at: at(2024, 3, 1) },
  { fid: 'c', created_at: at(2024, 2, 29) },
  { fid: 'd', created_at: at(2023, 3, 1) },
  { fid: 'e', created_at: at(2024, 3, 1) },
]
const timeOf = ({ created_at }: DriveFile) => created_at!

it.each<[Grouping, Record<string, string>]>([
  ['year', { '2024年': 'abce', '2023年': 'd' }],
  ['month', { '2024年03月': 'abe', '2024年02月': 'c', '2023年03月': 'd' }],
  ['day', { '2024年03月31日': 'a', '2024年03月01日': 'be', '2024年02月29日': 'c', '2023年03月01日': 'd' }],
])('groups pictures by %s, in the order of the list', (grouping, groups) => {
  const found = groupByDate(files, grouping, timeOf).map(({ label, files }) => [
    label,
    files.map(({ fid }) => fid).join(''),
  ])
  expect(Object.fromEntries(found)).toEqual(groups)
  expect(found.map(([label]) => label)).toEqual(Object.keys(groups))
})

it('places pictures below their date, as many in a line as fit', () => {
  const lines = linesOf(groupByDate(files, 'month', timeOf), { perLine: 2, date: 48, pictures: 100 })
  expect(lines.map(({ top, files }) => [top, files.map(({ fid }) => fid).join('')])).toEqual([
    [0, ''],
    [48, 'ab'],
    [148, 'e'],
    [248, ''],
    [296, 'c'],
    [396, ''],
    [444, 'd'],
  ])
})
