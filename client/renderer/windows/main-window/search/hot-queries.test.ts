import { expect, it } from 'vitest'
import { readHotQueries } from './hot-queries.ts'

it('sorts the suggested searches by their number, and leaves out those without a number', () => {
  const items = [
    { sn: 2, label: '二', value: 'b' },
    { sn: 1, label: '一', value: 'a' },
    { label: '没有次序', value: 'c', default_label: '搜一搜' },
  ]
  const map = { search_hot_recommend: [{ items }], sug_search: [{ items: [{ sug_search: 'open' }] }] }
  expect(readHotQueries(map)).toEqual({
    queries: [
      { label: '一', value: 'a' },
      { label: '二', value: 'b' },
    ],
    defaultLabel: '搜一搜',
    hasWeb: true,
  })
  expect(readHotQueries(undefined)).toEqual({ queries: [], defaultLabel: '搜索网盘文件', hasWeb: false })
})
