import { expect, it } from 'vitest'
import type { DriveFile } from '../../../api/drive-file.ts'
import '../../../store/index.ts'
import { previewKindOf } from './open-preview.ts'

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
