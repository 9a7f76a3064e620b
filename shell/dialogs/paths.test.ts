import { expect, it } from 'vitest'
import { crumbsOf, joinPath, parentOf, trimPath } from './paths.ts'

it.each([
  { path: '/home/li', crumbs: ['/', '/home', '/home/li'] },
  { path: '/', crumbs: ['/'] },
  { path: 'C:\\Users\\li', crumbs: ['C:\\', 'C:\\Users', 'C:\\Users\\li'] },
  { path: '\\\\nas\\bilder\\2024', crumbs: ['\\\\nas\\bilder\\', '\\\\nas\\bilder\\2024'] },
])('lists the folders on the way to $path', ({ path, crumbs }) => {
  expect(crumbsOf(path).map(crumb => crumb.path)).toEqual(crumbs)
  expect(parentOf(path)).toBe(crumbs.at(-2) ?? null)
})

it.each([
  ['/home/li/', '/home/li'],
  ['/', '/'],
  ['C:\\', 'C:\\'],
  ['C:', 'C:\\'],
  ['D:\\a\\', 'D:\\a'],
])('writes the path %s as %s', (path, trimmed) => expect(trimPath(path)).toBe(trimmed))

it('joins a name to a root folder without a double separator', () => {
  expect([joinPath('/', 'a'), joinPath('/a', 'b'), joinPath('C:\\', 'a')]).toEqual(['/a', '/a/b', 'C:\\a'])
})
