import { expect, it } from 'vitest'
import { crumbsOf, fitCrumbs } from './crumbs.ts'

it('lists each folder on the path with its name and address', () => {
  const path = `/list/all/1-${encodeURIComponent('工作')}/2-a*101b*100c`
  expect(crumbsOf(path).map(({ name, path, fid }) => [name, decodeURIComponent(path), fid])).toEqual([
    ['我的文件', '/list/all', '0'],
    ['工作', '/list/all/1-工作', '1'],
    ['a-b/c', '/list/all/1-工作/2-a*101b*100c', '2'],
  ])
})

it.each([
  {
    why: 'shows all folders if they fit',
    widths: [50, 50, 50],
    room: 200,
    isCollapsed: false,
    isClipped: false,
  },
  {
    why: 'hides the middle folders first',
    widths: [50, 90, 90, 50],
    room: 230,
    isCollapsed: true,
    isClipped: false,
  },
  {
    why: 'shortens the last name if there is no middle to hide',
    widths: [50, 300],
    room: 200,
    isCollapsed: false,
    isClipped: true,
  },
  {
    why: 'hides the middle and shortens the last name if it is too long',
    widths: [50, 50, 300],
    room: 200,
    isCollapsed: true,
    isClipped: true,
  },
])('$why', ({ widths, room, isCollapsed, isClipped }) => {
  expect(fitCrumbs(widths, room)).toEqual({ isCollapsed, isClipped })
})
