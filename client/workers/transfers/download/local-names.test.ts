import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { LocalFolders, needsWindowsNames, toLocalName } from './local-names.ts'

/** True while the tests act as if the disk refused a "?" in names. */
const disk = vi.hoisted(() => ({ refusesMarks: false }))
vi.mock('node:fs/promises', async importActual => {
  const actual = await importActual<typeof import('node:fs/promises')>()
  const writeFile: typeof actual.writeFile = async (path, ...rest) => {
    if (disk.refusesMarks && String(path).includes('?')) throw Object.assign(new Error(), { code: 'EINVAL' })
    return actual.writeFile(path, ...rest)
  }
  return { ...actual, writeFile }
})

it.each([
  { name: 'photo\u202egpj.exe', local: 'photo_gpj.exe' },
  { name: '\u2067\u2069', local: '__' },
  { name: '👨\u200d👩 שלום\u200f.txt', local: '👨\u200d👩 שלום\u200f.txt' },
])('does not let a name hide its real extension: $local', ({ name, local }) => {
  expect(toLocalName(name)).toBe(local)
})

it('gives folders different names if the disk ignores upper and lower case', () => {
  const listed = ['top/Photos', 'top/photos/x', 'top/photos']
  const places = (ignoresCase: boolean) => {
    const folders = new LocalFolders(ignoresCase)
    return listed.map(folder => folders.find(folder))
  }
  expect(places(true)).toEqual(['Photos', 'photos(1)/x', 'photos(1)'])
  expect(places(false)).toEqual(['Photos', 'photos/x', 'photos'])
})

it('replaces names that USB sticks and NTFS disks refuse', () => {
  const nameAll = (windows: boolean) => {
    const folders = new LocalFolders(windows)
    const place = folders.find('top/2027: plans')
    return [place, ...['why?.txt', 'Top 10 *', 'aux.c'].map(name => folders.nameFile(place, name))]
  }
  expect(nameAll(true)).toEqual(['2027： plans', 'why？.txt', 'Top 10', 'aux_.c'])
  expect(nameAll(false)).toEqual(['2027: plans', 'why?.txt', 'Top 10 *', 'aux.c'])
})

it('a name that was shortened for a USB stick does not end with a blank', () => {
  const beginning = '长'.repeat(83)
  expect(toLocalName(`${beginning} ${beginning}`, true)).toBe(beginning)
})

it('never gives a file the name of a folder beside it, even after a restart', () => {
  const folders = new LocalFolders(true)
  const later = new LocalFolders(true)
  later.keep(folders.find('top/src/build.d'))
  for (const known of [folders, later]) {
    expect(['BUILD.D', 'build'].map(name => known.nameFile('src', name))).toEqual(['BUILD(1).D', 'build'])
    expect(known.nameFile('', 'src')).toBe('src(1)')
    expect(known.nameFile('elsewhere', 'src')).toBe('src')
  }
})

it('needs little memory for thousands of nested folders', () => {
  const before = process.memoryUsage().heapUsed
  const place = new LocalFolders().find(`top${'/一层又一层的文件夹'.repeat(3000)}`)
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(50_000_000)
  expect(Buffer.byteLength(place)).toBeGreaterThan(4096)
})

it('needs little time after a restart to mark the names of thousands of nested folders', () => {
  const places = Array.from({ length: 4000 }, (_, depth) => `a${'/a'.repeat(depth)}`)
  const folders = new LocalFolders()
  const started = performance.now()
  for (const place of places) folders.keep(place)
  expect(performance.now() - started).toBeLessThan(1000)
})

it('needs little time to tell thousands of names apart that differ only in invisible marks', () => {
  const names = Array.from({ length: 10_000 }, (_, number) =>
    number.toString(2).replaceAll('0', '\u202a').replaceAll('1', '\u202b').padStart(14, '\u202c'),
  )
  const folders = new LocalFolders()
  const started = performance.now()
  const found = names.map(name => folders.find(`top/${name}`))
  const files = names.map(name => folders.nameFile('', name))
  expect(performance.now() - started).toBeLessThan(1000)
  expect(new Set([...found, ...files]).size).toBe(20_000)
})

it.runIf(process.platform === 'linux')(
  'finds out whether the disk refuses names as Windows does, and deletes its test file',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'case-'))
    const probe = join(folder, '.probe?')
    expect(await needsWindowsNames(probe)).toBe(false)
    await writeFile(probe, '')
    expect(await needsWindowsNames(probe)).toBe(false)
    disk.refusesMarks = true
    expect(await needsWindowsNames(probe)).toBe(true)
    disk.refusesMarks = false
    expect(await readdir(folder)).toEqual([])
    await rm(folder, { recursive: true })
  },
)
