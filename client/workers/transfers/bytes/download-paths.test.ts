import { basename } from 'node:path'
import { expect, it, vi } from 'vitest'
import { checkDownloadUrlExpired, findTempPath, geneTempDownloadPath } from './download-paths.ts'

/** The longest name that the disk accepts, in bytes. */
const disk = vi.hoisted(() => ({ mostBytes: 255 }))
vi.mock('node:fs/promises', async importActual => {
  const lstat = async (path: string) => {
    const isTooLong = Buffer.byteLength(path.slice(path.lastIndexOf('/') + 1)) > disk.mostBytes
    throw Object.assign(new Error(), { code: isTooLong ? 'ENAMETOOLONG' : 'ENOENT' })
  }
  return { ...(await importActual<typeof import('node:fs/promises')>()), lstat }
})

const now = 1_700_000_000_000

it.each([
  {
    why: 'counts as expired if it expires within 30 minutes',
    link: 'https://a.test/f?auth_key=1700001799-x',
    expired: true,
  },
  { why: 'is valid if it expires later', link: 'https://a.test/f?auth_key=1700001801-x', expired: false },
  {
    why: 'is valid if its expiry time is in milliseconds',
    link: 'https://a.test/f?Expires=1700001801000',
    expired: false,
  },
  {
    why: 'is valid if it expires after a smaller margin that the caller allows',
    link: 'https://a.test/f?Expires=1700000301',
    margin: 5,
    expired: false,
  },
  { why: 'is valid if it has no expiry time', link: 'https://a.test/f', expired: false },
  { why: 'counts as expired if it is empty', link: '', expired: true },
])('finds out whether a download link has expired: the link $why', ({ link, margin, expired }) => {
  expect(checkDownloadUrlExpired(link, margin, now)).toBe(expired)
})

it('the name of an unfinished file is short enough for the disk, however long the final name is', () => {
  expect(geneTempDownloadPath('/dl/movie.mp4', 'a1-b2-c3')).toBe('/dl/movie-c3.mp4.vemlodownloading')
  const long = basename(geneTempDownloadPath(`/dl/${'影'.repeat(83)}.mp4`, 'a1-c3'))
  expect(Buffer.byteLength(long)).toBeLessThanOrEqual(255)
  expect(long).toMatch(/^影+-c3\.vemlodownloading$/)
})

it('in an encrypted folder, a download fails only if its final name is too long', async () => {
  const find = (letters: number) =>
    findTempPath({ path: `/dl/${'影'.repeat(letters)}.mp4`, taskId: 'a1-c3', folder: '/dl' })
  const usual = await find(50)
  expect(usual).toBe(`/dl/${'影'.repeat(50)}-c3.mp4.vemlodownloading`)
  disk.mostBytes = 155
  expect(await find(50)).toMatch(/^\/dl\/影+-c3\.vemlodownloading$/)
  expect(Buffer.byteLength(basename(await find(50)))).toBeLessThanOrEqual(143)
  expect(Buffer.byteLength(basename(await find(51)))).toBeGreaterThan(155)
})
