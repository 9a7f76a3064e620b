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
])('%s ends in "%s" and is %s', (name, extension, key) => {
  expect([getFileExt(name), getFileTypeKeyByName(name)]).toEqual([extension, key])
})

describe('a drive file', () => {
  it.each<{ why: string; record: FileKindRecord; key: string }>([
    { why: 'folder, whatever its name', record: { file_type: 0, file_name: 'a.mp4' }, key: 'folder' },
    { why: 'name before category', record: { file_type: 1, category: 1, file_name: 'a.txt' }, key: 'txt' },
    { why: 'category before media type', record: { category: 3, format_type: 'video/mp4' }, key: 'image' },
    {
      why: 'category "other" leaves it to the media type',
      record: { category: 6, format_type: 'application/pdf' },
      key: 'pdf',
    },
    {
      why: 'new office formats',
      record: { format_type: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' },
      key: 'xls',
    },
    { why: 'archive', record: { format_type: 'application/x-7z-compressed' }, key: 'zip' },
    { why: 'torrent', record: { format_type: 'application/x-bittorrent' }, key: 'torrent' },
    { why: 'nothing known', record: {}, key: 'others' },
  ])('$why: $key', ({ record, key }) => {
    expect(getFileTypeKey(record)).toBe(key)
  })
})

it('a second local copy keeps its kind', () => {
  expect(getIconTypeByFormat({ fileName: 'film.mp4(1)' })).toBe('video')
})

it('a backup folder is told from other tasks, a task from its file', () => {
  const backup = { name: 'a', nodeType: ETaskNodeType.DIR, taskType: ETaskType.BACKUP }
  expect(getItemTypeKey({ task: backup, file: { file_name: 'a.mp3' } })).toBe('backup')
  expect(getItemTypeKey({ task: { ...backup, taskType: ETaskType.UPLOAD, name: 'a.mp3' } })).toBe('music')
  expect(getItemTypeKey({ task: { name: 'a.mp3' }, file: { file_name: 'a.zip' } })).toBe('zip')
})

it('kinds without a picture take the one of others', () => {
  expect(['invoice', 'toString', 'note'].map(getIconNameOfType)).toEqual([
    'file-unknown',
    'file-unknown',
    'file-xmind',
  ])
})
