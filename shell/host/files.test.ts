import { existsSync, statSync, writeFileSync } from 'node:fs'
import {
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { fileOperations as files } from './files.ts'

const otherFileSystem = existsSync('/dev/shm') && statSync('/dev/shm').dev !== statSync(tmpdir()).dev

const LATE_MS = 20
/**
 * True while the tests act as if all folders were network folders. These have no hard links, and store an empty file only
 * some time after it was closed.
 */
const disk = vi.hoisted(() => ({ isNetwork: false }))
vi.mock('node:fs/promises', async importActual => {
  const actual = await importActual<typeof import('node:fs/promises')>()
  const refuse = () => Promise.reject(Object.assign(new Error('refused'), { code: 'EOPNOTSUPP' }))
  const open: typeof actual.open = async (path, flags, mode) => {
    if (!disk.isNetwork) return actual.open(path, flags, mode)
    if (flags !== 'wx') return refuse()
    const file = await actual.open(path, flags)
    const close = file.close.bind(file)
    file.close = async () => {
      const { size } = await file.stat()
      await close()
      if (size === 0) setTimeout(() => writeFileSync(String(path), ''), LATE_MS)
    }
    return file
  }
  const link: typeof actual.link = (...paths) => (disk.isNetwork ? refuse() : actual.link(...paths))
  return { ...actual, open, link }
})

let folder: string
const at = (...names: string[]) => join(folder, ...names)
const sorted = async (path: string) => (await readdir(path)).sort()

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-files-'))
})
afterEach(() => rm(folder, { recursive: true, force: true }))

describe('listing a folder', () => {
  it('reports every entry once, in batches that together are the whole list', async () => {
    await Promise.all(Array.from({ length: 1200 }, (_, i) => writeFile(at(`照片 ${i}.jpg`), 'x'.repeat(i))))
    await mkdir(at('folder'))
    await symlink(at('folder'), at('link to folder'))
    await symlink(at('nowhere'), at('dead link'))

    const batches: string[][] = []
    const entries = await files.list(folder, batch => batches.push(batch.map(entry => entry.name)))

    expect(batches.length).toBeGreaterThan(1)
    expect(batches.flat()).toEqual(entries.map(entry => entry.name))
    expect(entries.map(entry => entry.name).sort()).toEqual(
      (await sorted(folder)).filter(name => name !== 'dead link'),
    )
    expect(entries.find(entry => entry.name === '照片 44.jpg')).toEqual({
      name: '照片 44.jpg',
      ...(await files.stat(at('照片 44.jpg'))),
    })
    expect(entries.find(entry => entry.name === 'link to folder')).toMatchObject({ isDirectory: true })
  })

  it('returns no entries for an empty folder, and fails for a missing one', async () => {
    expect(await files.list(folder)).toEqual([])
    await expect(files.list(at('missing'))).rejects.toMatchObject({ code: 'ENOENT' })
  })
})

it('returns the state of many paths in their order', async () => {
  await writeFile(at('a'), 'abc')
  const [a, missing, self] = await files.statMany([at('a'), at('missing'), folder])
  expect(a).toMatchObject({ size: 3, isFile: true, isDirectory: false })
  expect(missing).toBeNull()
  expect(self).toMatchObject({ isFile: false, isDirectory: true })
})

it('says whether a path exists', async () => {
  await writeFile(at('a'), '')
  expect(await files.exists(at('a'))).toBe(true)
  expect(await files.exists(at('b'))).toBe(false)
  expect(await files.exists(at('a', 'below a file'))).toBe(false)
})

it('reads the requested number of bytes from the start of a file, or the whole file if it is shorter', async () => {
  await writeFile(at('a'), '0123456789')
  expect(Buffer.from(await files.readHead(at('a'), 4)).toString()).toBe('0123')
  expect(Buffer.from(await files.readHead(at('a'), 100)).toString()).toBe('0123456789')
  await expect(files.readHead(at('missing'), 0)).rejects.toMatchObject({ code: 'ENOENT' })
})

describe('creating, checking and removing folders', () => {
  it('creates a folder with its parents, and keeps existing files', async () => {
    await files.ensureFolder(at('one', 'two'))
    await writeFile(at('one', 'two', 'file'), 'kept')
    await files.ensureFolder(at('one', 'two'))
    expect(await readFile(at('one', 'two', 'file'), 'utf8')).toBe('kept')
  })

  it('checks whether a folder is writable, and leaves no file in it', async () => {
    await files.probeWritable(at('new', 'folder'))
    expect(await readdir(at('new', 'folder'))).toEqual([])
    await writeFile(at('file'), '')
    await expect(files.probeWritable(at('file', 'x'))).rejects.toMatchObject({ code: 'ENOTDIR' })
  })

  it('removes a folder with its contents, but not the targets of links in it', async () => {
    await mkdir(at('gone', 'deep'), { recursive: true })
    await writeFile(at('kept'), '')
    await symlink(folder, at('gone', 'deep', 'link'))
    await files.remove(at('gone'))
    await files.remove(at('gone'))
    expect(await readdir(folder)).toEqual(['kept'])
  })
})

describe('moving a file to a free name', () => {
  it.each([
    {
      why: 'puts a number before the extension',
      name: '报告.pdf',
      second: '报告(1).pdf',
      third: '报告(2).pdf',
    },
    {
      why: 'puts a number before the last of several extensions',
      name: 'a.tar.gz',
      second: 'a.tar(1).gz',
      third: 'a.tar(2).gz',
    },
    {
      why: 'puts a number at the end of a name without extension',
      name: '.profile',
      second: '.profile(1)',
      third: '.profile(2)',
    },
  ])('$why', async ({ name, second, third }) => {
    for (const [content, taken] of Object.entries({ first: name, second, third })) {
      await writeFile(at('arriving'), content)
      expect(await files.moveToFreeName(at('arriving'), at(name))).toBe(at(taken))
    }
    expect(await readFile(at(name), 'utf8')).toBe('first')
    expect(await readFile(at(third), 'utf8')).toBe('third')
  })

  it('loses none of many files that arrive together', async () => {
    const contents = Array.from({ length: 40 }, (_, i) => `content ${i}`)
    await Promise.all(contents.map(content => writeFile(at(content), content)))
    const taken = await Promise.all(contents.map(one => files.moveToFreeName(at(one), at('film.mp4'))))
    expect(await Promise.all(taken.map(path => readFile(path, 'utf8')))).toEqual(contents)
    expect(await readdir(folder)).toHaveLength(40)
  })

  it('loses no file in a network folder that stores empty files late', async () => {
    await writeFile(at('arriving'), 'content')
    disk.isNetwork = true
    try {
      await files.probeWritable(folder)
      await files.moveToFreeName(at('arriving'), at('film.mp4'))
      await wait(3 * LATE_MS)
    } finally {
      disk.isNetwork = false
    }
    expect(await readdir(folder)).toEqual(['film.mp4'])
    expect(await readFile(at('film.mp4'), 'utf8')).toBe('content')
  })

  it('completes an interrupted move that left the file under both names', async () => {
    await writeFile(at('arriving'), 'x')
    await link(at('arriving'), at('film.mp4'))
    expect(await files.moveToFreeName(at('arriving'), at('film.mp4'))).toBe(at('film.mp4'))
    expect(await readdir(folder)).toEqual(['film.mp4'])
  })

  it('leaves no empty file under the new name when the move fails', async () => {
    await expect(files.moveToFreeName(at('missing'), at('target'))).rejects.toMatchObject({ code: 'ENOENT' })
    expect(await readdir(folder)).toEqual([])
  })

  it('replaces neither a folder nor a link whose target is missing', async () => {
    await mkdir(at('a'))
    await symlink(at('nowhere'), at('a(1)'))
    await writeFile(at('arriving'), 'x')
    expect(await files.moveToFreeName(at('arriving'), at('a'))).toBe(at('a(2)'))
  })

  it('moves a file to another file system', async ({ skip }) => {
    skip(!otherFileSystem, 'lacks a second file system in /dev/shm')
    const other = await mkdtemp('/dev/shm/shell-files-')
    try {
      await writeFile(join(other, 'arriving'), 'far', { mode: 0o600 })
      await writeFile(at('film.mp4'), 'near')
      await utimes(join(other, 'arriving'), 1000, 2000)
      expect(await files.moveToFreeName(join(other, 'arriving'), at('film.mp4'))).toBe(at('film(1).mp4'))
      const after = await stat(at('film(1).mp4'))
      expect(await readFile(at('film(1).mp4'), 'utf8')).toBe('far')
      expect([after.mode & 0o777, after.mtimeMs]).toEqual([0o600, 2_000_000])
      expect(await sorted(folder)).toEqual(['film(1).mp4', 'film.mp4'])
      expect(await readdir(other)).toEqual([])
    } finally {
      await rm(other, { recursive: true })
    }
  })
})
