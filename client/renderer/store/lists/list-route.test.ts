import { expect, it } from 'vitest'
import { buildFolderPath } from '#shared/navigation/routes.ts'
import {
  buildAllFilesHash,
  getFileLevelFromPath,
  getHashPath,
  getHashQuery,
  getRecentSubRequest,
  listTypeFromPath,
  parseListPath,
} from './list-route.ts'

it.each([
  ['/list/all', 'all', '0'],
  ['/list/all/?x=1', 'all', '0'],
  ['/list/all/f1-a/f2-b%20c', 'all', 'f2'],
  ['/list/search?key=a/b-c', 'search', 'search'],
  ['/list/recent', 'recent', 'recent'],
  ['/list/recent/staticdir/f1-a', 'recent_sublist', 'f1'],
  ['/list/save/staticdir/f1-a/staticdir/f2-b', 'recent_sublist', 'f2'],
  ['/list/save', 'save', 'save'],
  ['/backup/f1-a', '', '0'],
  ['', '', '0'],
])('the path "%s" leads to the list "%s" with the id "%s"', (path, type, fid) => {
  expect(parseListPath(path)).toEqual({ type, fid })
})

it('finds out the type of a list from its address', () => {
  expect(['/transport/upload/x', '/backup', '/list/doc'].map(listTypeFromPath)).toEqual([
    'upload',
    'all',
    'doc',
  ])
  expect(getRecentSubRequest('/list/save/staticdir/f1-a').subRequestType).toBe('folder')
  expect(getRecentSubRequest('/list/recent/series/5').subRequestType).toBe('series')
  expect(getRecentSubRequest('/list/recent/image/r1').subRequestType).toBe('record')
})

it('reads folder names back from an address, whatever characters they contain', () => {
  const levels = [
    { fid: 'f1', file_name: 'a-b/c%d?e#f' },
    { fid: 'f2', file_name: '..' },
  ]
  const hash = buildAllFilesHash(levels)
  const path = getHashPath(hash)
  expect(getFileLevelFromPath(path)).toEqual(levels.map(({ fid, file_name }) => ({ fid, title: file_name })))
  expect(buildFolderPath(buildFolderPath('/list/all', 'f1', 'a-b/c%d?e#f'), 'f2', '..')).toBe(path)
  expect(getFileLevelFromPath('/list/all/f1-%E4%')).toEqual([{ fid: 'f1', title: '%E4%' }])
  expect(getHashQuery('/list/search?key=a%3Fb&from=x').get('key')).toBe('a?b')
})
