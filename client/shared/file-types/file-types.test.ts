import { describe, expect, it } from 'vitest'
import { ETaskNodeType, ETaskType } from '../enumeration.ts'
import { getFileExt, getFileTypeKeyByName } from './extensions.ts'
import { getIconNameOfType } from './icon-names.ts'
import { type FileKindRecord, getFileTypeKey, getIconTypeByFormat, getItemTypeKey } from './type-key.ts'

it.each([
  ['A.MP4', 'mp4', 'video'],
  ['clip.TS', 'ts', 'video'],
  ['main.m', 'm', 'program'],
  ['a.tar.gz', 'gz', 'zip'],
  ['README', '', 'others'],
  ['a.', '', 'others'],
  ['a.constructor', 'constructor', 'others'],
  [undefined, '', 'others'],
])('%s has the extension "%s" and the type %s', (name, extension, key) => {
  expect([getFileExt(name), getFileTypeKeyByName(name)]).toEqual([extension, key])
})

describe('file types of drive files', () => {
  it.each<{ why: string; record: FileKindRecord; key: string }>([
    { why: 'it is a folder, whatever its name', record: { file_type: 0, file_name: 'a.mp4' }, key: 'folder' },
    {
      why: 'its name says so, whatever its category',
      record: { file_type: 1, category: 1, file_name: 'a.txt' },
      key: 'txt',
    },
    {
      why: 'its category says so, whatever its media type',
      record: { category: 3, format_type: 'video/mp4' },
      key: 'image',
    },
    {
      why: 'its media type says so and its category is "other"',
      record: { category: 6, format_type: 'application/pdf' },
      key: 'pdf',
    },
    {
      why: 'its media type is a newer office format',
      record: { format_type: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' },
      key: 'xls',
    },
    {
      why: 'its media type is an archive',
      record: { format_type: 'application/x-7z-compressed' },
      key: 'zip',
    },
    {
      why: 'its media type is a torrent',
      record: { format_type: 'application/x-bittorrent' },
      key: 'torrent',
    },
    { why: 'nothing is known about it', record: {}, key: 'others' },
  ])('a drive file has the type $key if $why', ({ record, key }) => {
    expect(getFileTypeKey(record)).toBe(key)
  })
})

it('a copy such as film.mp4(1) has the icon of a video', () => {
  expect(getIconTypeByFormat({ fileName: 'film.mp4(1)' })).toBe('video')
})

it('the backup of a folder has the type "backup", and any other task has the type of its file', () => {
  const backup = { name: 'a', nodeType: ETaskNodeType.DIR, taskType: ETaskType.BACKUP }
  expect(getItemTypeKey({ task: backup, file: { file_name: 'a.mp3' } })).toBe('backup')
  expect(getItemTypeKey({ task: { ...backup, taskType: ETaskType.UPLOAD, name: 'a.mp3' } })).toBe('music')
  expect(getItemTypeKey({ task: { name: 'a.mp3' }, file: { file_name: 'a.zip' } })).toBe('zip')
})

it('types without an icon of their own get the icon for unknown files', () => {
  expect(['invoice', 'toString', 'note'].map(getIconNameOfType)).toEqual([
    'file-unknown',
    'file-unknown',
    'file-xmind',
  ])
})
