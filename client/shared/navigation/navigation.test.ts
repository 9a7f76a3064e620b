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

it.each(['旅行/2024-05 100%', 'a*b', '/-%'])('the title %s survives an address', title => {
  expect(escapePathTitle(title)).not.toMatch(/[/-]/)
  expect(unescapePathTitle(escapePathTitle(title))).toBe(title)
})

it('a title cut through a character still makes an address', () => {
  expect(buildFolderPath('a/b', 'c', '😀'.slice(0, 1))).toBe('a/b/c-%EF%BF%BD')
})

it('names lead to routes and back', () => {
  expect(ROUTE_NAV_NAMES['/myshare']).toBe('我的分享')
  expect(getActionText('constructor')).toBeUndefined()
  expect([isPcSource('PC'), isPcSource('TV')]).toEqual([true, false])
})

const day = (date: number, ...fids: string[]) =>
  fids.map(id => ({ fid: id, created_at: new Date(2024, 4, date, 12).getTime() }))

it.each([
  {
    why: 'a whole selected day goes on on the next page',
    before: day(1, 'a', 'b'),
    next: [...day(1, 'b', 'c'), ...day(2, 'd')],
    selected: ['a', 'b'],
    after: ['a', 'b', 'c'],
  },
  {
    why: 'a day selected in part does not',
    before: day(1, 'a', 'b'),
    next: day(1, 'c'),
    selected: ['b'],
    after: ['b'],
  },
  { why: 'the first page changes nothing', before: [], next: day(1, 'a'), selected: ['z'], after: ['z'] },
])('$why', ({ before, next, selected, after }) => {
  const merged = mergePageSelection({ oldPageList: before, curPageList: next, oldSelectedRowKeys: selected })
  expect(merged.selectedRowKeys).toEqual(after)
  expect(merged.list.map(file => file.fid)).toEqual([...new Set([...before, ...next].map(file => file.fid))])
})
