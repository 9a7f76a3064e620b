import { expect, it } from 'vitest'
import type { DriveFile } from '../../api/drive-file.ts'
// The rules depend on the user's membership, which is in the page's store. This import creates the store.
import '../index.ts'
import { canOpenFile, canUnzip, isUnzipTooLarge, previewKindOf } from './file-rules.ts'

const GIB = 1024 ** 3
const SEVEN_ZIP = 'application/x-7z-compressed'

it.each([
  { format_type: SEVEN_ZIP, size: 5 * GIB, tooLarge: false },
  { format_type: SEVEN_ZIP, size: 5 * GIB + 1, tooLarge: true },
  { format_type: 'application/zip', size: 12 * GIB, tooLarge: false },
  { format_type: 'application/vnd.rar', size: 12 * GIB + 1, tooLarge: true },
  { format_type: 'application/x-tar', size: 99 * GIB, tooLarge: false },
])(
  'recognises whether an archive of type $format_type with $size bytes is too large to unzip',
  ({ tooLarge, ...record }) => {
    expect(isUnzipTooLarge({ fid: '1', ...record })).toBe(tooLarge)
    expect(canUnzip({ fid: '1', file_name: 'a.zip', ...record })).toBe(!tooLarge)
  },
)

it.each([
  { why: 'a folder', record: { file_type: 0 }, opens: true },
  { why: 'a picture', record: { file_name: 'a.jpg' }, opens: true },
  { why: 'a forbidden picture', record: { file_name: 'a.jpg', risk_type: 3 }, opens: false },
  {
    why: 'a file that the service calls a document',
    record: { file_name: 'a.x', obj_category: 'DOC' },
    opens: true,
  },
  {
    why: 'a file that the service can preview',
    record: { file_name: 'a.x', preview_way: 'doc_pdf' },
    opens: true,
  },
  { why: 'a program', record: { file_name: 'a.exe' }, opens: false },
])('recognises whether $why can be opened', ({ record, opens }) => {
  expect(canOpenFile({ fid: '1', file_type: 1, ...record })).toBe(opens)
})

const file = (file_name: string, more: Partial<DriveFile> = {}): DriveFile => ({
  fid: '1',
  file_type: 1,
  file_name,
  ...more,
})

it.each([
  { record: file('a', { file_type: 0 }), kind: null },
  { record: file('a.jpg'), kind: 'image' },
  { record: file('a.psd', { preview_way: 'image_bit' }), kind: 'image' },
  { record: file('a.mp4'), kind: 'video' },
  { record: file('a.mp4', { risk_type: 3 }), kind: null },
  { record: file('a.jpg', { preview_way: 'doc_pdf' }), kind: 'doc' },
  { record: file('a.xlsx', { obj_category: 'DOC' }), kind: 'doc' },
  { record: file('a.md', { obj_category: 'doc', preview_way: 'doc_markdown_text' }), kind: 'richtext' },
  { record: file('a.unknown'), kind: null },
])('$record.file_name opens as $kind', ({ record, kind }) => {
  expect(previewKindOf(record)).toBe(kind)
})
