import { expect, it } from 'vitest'
import { type FileOperations, SafeFiles } from './safe-files.ts'

/** A disk with the folder /data and one file in it. `refusals` says how many moves fail at first. */
function disk(refusals: number) {
  const fail = (code: string, path: string) =>
    Promise.reject(Object.assign(new Error(`${code}: x, open '${path}'`), { code }))
  const known = (path: string) => ['/', '/data', '/data/a.txt'].includes(path)
  const operations: FileOperations = {
    exists: async path => known(path),
    canRead: async path => known(path),
    stat: async path =>
      known(path)
        ? { size: 1, mtimeMs: 0, isFile: path.endsWith('.txt'), isDirectory: !path.endsWith('.txt') }
        : fail('ENOENT', path),
    probeWritable: async folder => (folder === '/' ? fail('EACCES', folder) : undefined),
    moveToFreeName: async (_, to) => (refusals-- > 0 ? fail('EBUSY', to) : to.replace('.txt', '(1).txt')),
  }
  return new SafeFiles(operations)
}

it('tries a move up to three times, and returns the new path', async () => {
  expect(await disk(2).renameRetry('/data/part', '/data/a.txt')).toBe('/data/a(1).txt')
  await expect(disk(3).renameRetry('/data/part', '/data/a.txt')).rejects.toMatchObject({ code: 'EBUSY' })
})

it('returns errors instead of throwing them', async () => {
  const files = disk(0)
  expect(await files.statSafe('/none')).toMatchObject([{ code: 'ENOENT' }])
  expect(await files.probeWritable('/')).toMatchObject([{ code: 'EACCES' }, false])
})

it.each([
  ['/none/x', { '/none': { exist: false }, '/none/x': { exist: false, read: false, write: false } }],
  ['/data/a.txt', { '/data': { exist: true }, '/data/a.txt': { exist: true, read: true, write: true } }],
  ['/data', { '/': { exist: true }, '/data': { exist: true, read: true, write: true } }],
  ['x', { 路径异常: { exist: false }, x: { exist: false, read: false, write: false } }],
])('reports whether %s exists and how it may be accessed', async (path, access) => {
  expect(JSON.parse(await disk(0).checkPathAccess(path))).toEqual(access)
})
