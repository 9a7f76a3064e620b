import { expect, it } from 'vitest'
// The page's store tells what membership the user has.
import '../index.ts'
import { canOpenFile, canUnzip, isUnzipTooLarge } from './file-kinds.ts'

const GIB = 1024 ** 3
const SEVEN_ZIP = 'application/x-7z-compressed'

it.each([
  { format_type: SEVEN_ZIP, size: 5 * GIB, tooLarge: false },
  { format_type: SEVEN_ZIP, size: 5 * GIB + 1, tooLarge: true },
  { format_type: 'application/zip', size: 12 * GIB, tooLarge: false },
  { format_type: 'application/vnd.rar', size: 12 * GIB + 1, tooLarge: true },
  { format_type: 'application/x-tar', size: 99 * GIB, tooLarge: false },
])('an archive $format_type of $size bytes', ({ tooLarge, ...record }) => {
  expect(isUnzipTooLarge({ fid: '1', ...record })).toBe(tooLarge)
  expect(canUnzip({ fid: '1', file_name: 'a.zip', ...record })).toBe(!tooLarge)
})

it.each([
  { why: 'a folder', record: { file_type: 0 }, opens: true },
  { why: 'a picture', record: { file_name: 'a.jpg' }, opens: true },
  { why: 'a forbidden picture', record: { file_name: 'a.jpg', risk_type: 3 }, opens: false },
  { why: 'a document by its kind', record: { file_name: 'a.x', obj_category: 'DOC' }, opens: true },
  { why: 'what the service can show', record: { file_name: 'a.x', preview_way: 'doc_pdf' }, opens: true },
  { why: 'a program', record: { file_name: 'a.exe' }, opens: false },
])('$why', ({ record, opens }) => {
  expect(canOpenFile({ fid: '1', file_type: 1, ...record })).toBe(opens)
})
