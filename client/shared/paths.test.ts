import { describe, expect, it } from 'vitest'
import {
  appendNameSuffix,
  isInsideFolder,
  normalizePath,
  sanitizeFileName,
  sanitizeScriptText,
} from './paths.ts'

describe('making local file names from names in the drive', () => {
  it.each([
    { name: '照片 2024.jpg', linux: '照片 2024.jpg', windows: '照片 2024.jpg' },
    { name: '../../x', linux: '....x', windows: '....x' },
    { name: '..', linux: '含非法字符', windows: '含非法字符' },
    { name: '.', linux: '含非法字符', windows: '含非法字符' },
    { name: '.\u0000.', linux: '含非法字符', windows: '含非法字符' },
    { name: '/', linux: '含非法字符', windows: '含非法字符' },
    { name: '.. ', linux: '.. ', windows: '含非法字符' },
    { name: '..\\x', linux: '..\\x', windows: '..、x' },
    { name: 'a\nb\tc\u007f', linux: 'abc', windows: 'abc' },
    { name: 'C:a*b?"c"<d>|e...', linux: 'C:a*b?"c"<d>|e...', windows: "C：ab？'c'《d》e" },
    { name: '.bashrc', linux: '.bashrc', windows: '.bashrc' },
    { name: '', linux: '', windows: '' },
  ])('$name becomes $linux on Linux and $windows on Windows', ({ name, linux, windows }) => {
    expect([sanitizeFileName(name, false), sanitizeFileName(name, true)]).toEqual([linux, windows])
  })
})

it.each([
  { path: '/home/me/a.txt', windows: false, normal: '/home/me/a.txt' },
  { path: '/home/../x./..', windows: false, normal: '/home/含非法字符/x/含非法字符' },
  { path: '../../x', windows: false, normal: '含非法字符/含非法字符/x' },
  { path: './a', windows: false, normal: './a' },
  { path: '.config/a', windows: false, normal: '.config/a' },
  { path: 'C:\\a\\b?.txt', windows: true, normal: 'C：/a/b？.txt' },
  { path: 'a\\..\\b', windows: true, normal: 'a/含非法字符/b' },
  { path: `/${'a'.repeat(300)}`, windows: false, normal: `/${'a'.repeat(250)}` },
  { path: `${'a'.repeat(249)}😀`, windows: false, normal: 'a'.repeat(249) },
])('normalizePath turns $path into $normal', ({ path, windows, normal }) => {
  expect(normalizePath(path, windows)).toBe(normal)
})

it.each([
  ['a/b.txt', 'a/b-x.txt'],
  ['a.b/c', 'a.b/c-x'],
  ['a/.bashrc', 'a/.bashrc-x'],
  ['a.tar.gz', 'a.tar-x.gz'],
])('a suffix turns %s into %s', (path, expected) => {
  expect(appendNameSuffix(path, 'x')).toBe(expected)
})

it.each([
  { path: '/down/a/b', inside: true },
  { path: '/down/a/../b', inside: true },
  { path: '/down/../etc/passwd', inside: false },
  { path: '/downloads/a', inside: false },
  { path: '/down', inside: false },
  { path: '/down/..', inside: false },
  { path: 'c:/DOWN/a', folder: 'C:\\down\\', windows: true, inside: true },
  { path: 'C:\\down\\..\\x', folder: 'C:\\down', windows: true, inside: false },
])('whether $path lies inside the folder: $inside', ({ path, folder = '/down', windows = false, inside }) => {
  expect(isInsideFolder(folder, path, windows)).toBe(inside)
})

it('replaces brackets in script tags and in calls such as "alert(1)", so that no script in a text can run', () => {
  expect(sanitizeScriptText('A l e r t (1) <ScRipt>confirm(2)')).toBe('A l e r t （1) 《ScRipt>confirm（2)')
  expect(sanitizeScriptText('an alert (quiet) prompts')).toBe('an alert （quiet) prompts')
})
