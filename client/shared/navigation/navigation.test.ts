import { expect, it } from 'vitest'
import { ROUTE_NAV_NAMES } from './lists.ts'
import { mergePageSelection } from './page-selection.ts'
import { getActionText, isPcSource } from './recent.ts'
import { buildFolderPath, escapePathTitle, getCurrentRouteName, unescapePathTitle } from './routes.ts'

const fid = '0123456789abcdef0123456789abcdef'

it.each([
  ['#/list/video?x=1', '/list/video'],
  [`#/list/all/${fid}-a`, '/list/all'],
  [`#/share/${fid}/x`, '/share/preview'],
  ['#/transport/upload/a/b', '/transport/upload'],
  ['#/myshare', '/myshare'],
  ['', 'index.html'],
  ['#/', 'index.html'],
])('the route %s is called %s', (hash, name) => {
  expect(getCurrentRouteName(hash, '/renderer/index.html')).toBe(name)
})

it.each(['旅行/2024-05 100%', 'a*b', '60*103 cm', '/-%', 'a\u2028b\u2029c'])(
  'the title "%s" can be put into an address and read back unchanged',
  title => {
    expect(decodeURIComponent(escapePathTitle(title))).not.toMatch(/[/\u2028\u2029-]/)
    expect(unescapePathTitle(escapePathTitle(title))).toBe(title)
  },
)

it('a folder title that was cut in the middle of an emoji still gives a valid address', () => {
  expect(buildFolderPath('a/b', 'c', '😀'.slice(0, 1))).toBe('a/b/c-%EF%BF%BD')
})

it('finds the title of a page, finds no text for an unknown action, and recognises files from a PC', () => {
  expect(ROUTE_NAV_NAMES['/myshare']).toBe('我的分享')
  expect(getActionText('constructor')).toBeUndefined()
  expect([isPcSource('PC'), isPcSource('TV')]).toEqual([true, false])
})

const day = (date: number, ...fids: string[]) =>
  fids.map(id => ({ fid: id, created_at: new Date(2024, 4, date, 12).getTime() }))

it.each([
  {
    why: 'its files are selected if their whole day was selected before',
    before: day(1, 'a', 'b'),
    next: [...day(1, 'b', 'c'), ...day(2, 'd')],
    selected: ['a', 'b'],
    after: ['a', 'b', 'c'],
  },
  {
    why: 'its files are not selected if only a part of their day was selected before',
    before: day(1, 'a', 'b'),
    next: day(1, 'c'),
    selected: ['b'],
    after: ['b'],
  },
  {
    why: 'the selection stays as it is if this is the first page',
    before: [],
    next: day(1, 'a'),
    selected: ['z'],
    after: ['z'],
  },
])('when a page of a list grouped by day has loaded, $why', ({ before, next, selected, after }) => {
  const merged = mergePageSelection({ oldPageList: before, curPageList: next, oldSelectedRowKeys: selected })
  expect(merged.selectedRowKeys).toEqual(after)
  expect(merged.list.map(file => file.fid)).toEqual([...new Set([...before, ...next].map(file => file.fid))])
})
