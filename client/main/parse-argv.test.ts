import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { parseArgv, splitCommandLine } from './parse-argv.ts'

const folder = mkdtempSync(join(tmpdir(), 'argv-'))
const torrent = join(folder, 'film.torrent')
writeFileSync(torrent, '')
afterAll(() => rmSync(folder, { recursive: true }))

it.each([
  { args: [], values: [], options: {} },
  { args: ['--a=b=c', '--flag', '--k='], values: [], options: { a: 'b', flag: true, k: '' } },
  { args: ['', '-x', 'plain'], values: ['-x', 'plain'], options: {} },
  { args: ['--k=1', '--k=2'], values: [], options: { k: '2' } },
  {
    args: ['--action=save_to', 'https://a.test/f', '--action=upload', '/etc'],
    values: ['https://a.test/f'],
    options: { action: 'save_to' },
  },
  { args: ['--action=save_to', '--action=upload', '/etc'], values: [], options: { action: 'save_to' } },
  {
    args: ['--action=downloadBT', torrent, folder],
    values: [torrent],
    options: { action: 'downloadBT' },
  },
  {
    args: ['--action=upload', folder, '/no/such', 'film.torrent', './gone'],
    values: [folder, torrent],
    options: { action: 'upload' },
  },
])('reads the arguments $args', ({ args, values, options }) => {
  expect(parseArgv(['client', ...args], folder)).toEqual({ values, options })
})

it('accepts options of the client itself only before all other arguments', () => {
  const { own, rest } = splitCommandLine(['--data', '/d', '--pages', '/p', 'link', '--data', '/evil'])
  expect(own).toMatchObject({ dataDir: '/d', pageDirs: ['/p'] })
  expect(rest).toEqual(['link', '--data', '/evil'])
})
