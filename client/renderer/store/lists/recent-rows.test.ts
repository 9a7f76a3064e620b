import { expect, it } from 'vitest'
import { EFileCategory } from '#shared/enumeration.ts'
import { buildRecentRows, changeFiles, partsOfGroup } from './recent-rows.ts'

const text = (fid: string) => ({ fid, file_name: `${fid}.txt`, category: EFileCategory.document })
const picture = (fid: string) => ({ fid, file_name: `${fid}.jpg`, category: EFileCategory.image })
const rows = buildRecentRows([
  { record_id: 'texts', files: [text('a'), text('b')], total_files: 12 },
  { record_id: 'gone', files: [], total_files: 3 },
  { record_id: 'pictures', files: [picture('c'), picture('d')], total_files: 2 },
  { record_id: 'one', files: [text('a')], total_files: 1 },
])

it('shows records with several files as groups, except for pictures, and hides records without files', () => {
  expect(rows.map(({ rowId, file_name, isGroup }) => [rowId, file_name, isGroup])).toEqual([
    ['texts', 'a.txt、b.txt', true],
    ['pictures', 'c.jpg', false],
    ['one', 'a.txt', false],
  ])
})

it('an opened group has a row for each of its files', () => {
  const parts = partsOfGroup(rows[0]!)
  expect(parts.map(({ fid, record }) => [fid, record.files.length, record.total_files])).toEqual([
    ['a', 1, 1],
    ['b', 1, 1],
  ])
})

it('changes a file in every record that contains it, and removes records without files', () => {
  const renamed = rows.map(row =>
    changeFiles(row, file => (file.fid === 'a' ? { ...file, file_name: 'new' } : file)),
  )
  expect(renamed.map(row => row?.file_name)).toEqual(['new、b.txt', 'c.jpg', 'new'])
  expect(renamed[1]).toBe(rows[1])
  const left = rows.map(row => changeFiles(row, file => (file.fid === 'a' ? undefined : file)))
  expect(left.map(row => row?.file_name)).toEqual(['b.txt', 'c.jpg', undefined])
})
