import { expect, it } from 'vitest'
import type { BookmarkItem, WebHistoryEntry } from '#shared/explorer-records.ts'
import { buildBookmarkTree, getPopularSites, groupHistoryByDay } from './records.ts'

const NOW = new Date(2026, 11, 31, 12).getTime()
const DAY = 86_400_000
const page = (url: string, count: number, age = 0): WebHistoryEntry => {
  return { id: `${url} ${age}`, url, name: url, icon_url: '', count, update_time: NOW - age }
}

it('finds pages that the user visits often, and ignores the part of an address after "?"', () => {
  const visits = [
    page('https://a.example/x?1', 2),
    page('https://a.example/x?2', 2, DAY),
    page('https://b.example/', 3),
    page('https://c.example/', 9, 3 * DAY + 1),
    page('https://d.example/', 5),
  ]
  expect(getPopularSites(visits, NOW).map(({ url, count }) => `${url} ${count}`)).toEqual([
    'https://d.example/ 5',
    'https://a.example/x?1 4',
  ])
})

it('groups visits by day', () => {
  const visits = [page('a', 1), page('b', 1), page('a', 1, 1000), page('a', 1, DAY), page('a', 1, 365 * DAY)]
  expect(groupHistoryByDay(visits, NOW).map(({ title, pages }) => [title, pages.length])).toEqual([
    ['今天', 2],
    ['12月30日', 1],
    ['2025年12月31日', 1],
  ])
})

const names = (nodes: ReturnType<typeof buildBookmarkTree>): unknown[] =>
  nodes.map(({ name, children }) => (children ? [name, ...names(children)] : name))

it('puts bookmarks into the right folders, and keeps the folder "A/BC" apart from "AB/C"', () => {
  const list: BookmarkItem[] = [
    { guid: '1', name: 'A', is_dir: true, index: 1 },
    { guid: '2', name: 'BC', is_dir: true, dir_path: 'A', index: 2 },
    { guid: '3', name: 'AB', is_dir: true, index: 3 },
    { guid: '4', name: 'C', is_dir: true, dir_path: 'AB', index: 4 },
    { guid: '5', name: 'page', url: 'https://a', is_dir: false, dir_path: 'AB\u007fC', index: 5 },
    { guid: '6', name: 'lost', url: 'https://b', is_dir: false, dir_path: 'X', index: 6 },
  ]
  expect(names(buildBookmarkTree(list))).toEqual([
    ['A', ['BC']],
    ['AB', ['C', 'page']],
  ])
})

it('still shows all bookmarks if one of the folders has no name', () => {
  const list: BookmarkItem[] = [
    { guid: '1', name: '', is_dir: true, dir_path: '', index: 1 },
    { guid: '2', name: 'A', is_dir: true, dir_path: '', index: 2 },
    { guid: '3', name: 'page', url: 'https://a', is_dir: false, dir_path: 'A', index: 3 },
  ]
  expect(names(buildBookmarkTree(list))).toEqual([[''], ['A', 'page']])
})
