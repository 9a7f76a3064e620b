import { beforeEach, expect, it, vi } from 'vitest'
import { addSearchHistory, getSearchHistory, removeSearchHistory } from './search-history.ts'
import { stubLocalStorage } from './test-storage.ts'
import { userInfo } from './user-info-cache.ts'

let stored: Map<string, string>

beforeEach(() => {
  stored = stubLocalStorage()
  userInfo.update({ uid: 'u1' })
})

const texts = (type: 'file' | 'sm') => getSearchHistory(type).map(({ value }) => value)

it('keeps each text once, newest first, separately for each user and kind of search', () => {
  for (const text of ['湖', '山', '湖 ', '湖']) addSearchHistory('file', text)
  addSearchHistory('sm', '天气')
  expect([texts('file'), texts('sm')]).toEqual([['湖', '湖 ', '山'], ['天气']])
  removeSearchHistory('file', '山')
  expect(texts('file')).toEqual(['湖', '湖 '])
  userInfo.update({ uid: 'u2' })
  expect(texts('file')).toEqual([])
  userInfo.update({ uid: 'u1' })
  removeSearchHistory('file')
  expect([texts('file'), texts('sm')]).toEqual([[], ['天气']])
})

it.each(['{broken', '[]', '{"fileHistory":5}', '{"fileHistory":[null,{"value":1}]}'])(
  'starts with an empty history if %s is stored',
  text => {
    stored.set('u1_AssociationConfig', text)
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(texts('file')).toEqual([])
    addSearchHistory('file', '湖')
    expect(texts('file')).toEqual(['湖'])
  },
)
