import { expect, it } from 'vitest'
import { clickRow, moveCursor, type Selection, selectBetween } from './selection.ts'

const rows = ['a', 'b', 'c', 'd', 'e']
const at = (cursor: string, keys = [cursor], anchor = cursor): Selection => ({ keys, anchor, cursor })
const nothing = at('', [])

it.each([
  { why: 'a plain click takes one', before: at('a'), key: 'c', pressed: {}, keys: 'c' },
  { why: 'Ctrl adds', before: at('a'), key: 'c', pressed: { ctrlKey: true }, keys: 'ac' },
  { why: 'Ctrl takes away', before: at('a', ['a', 'c']), key: 'a', pressed: { ctrlKey: true }, keys: 'c' },
  { why: 'Shift goes from the anchor', before: at('d'), key: 'b', pressed: { shiftKey: true }, keys: 'bcd' },
  { why: 'Shift without an anchor', before: nothing, key: 'b', pressed: { shiftKey: true }, keys: 'ab' },
  { why: 'an anchor that is gone', before: at('x'), key: 'b', pressed: { shiftKey: true }, keys: 'ab' },
])('$why', ({ before, key, pressed, keys }) => {
  expect(clickRow(rows, before, key, pressed).keys.join('')).toBe(keys)
})

it.each([
  { why: 'begins at the first row', before: nothing, step: 5, extend: false, keys: 'a' },
  { why: 'or at the last', before: nothing, step: Number.POSITIVE_INFINITY, extend: false, keys: 'e' },
  { why: 'stays inside', before: at('d'), step: 3, extend: false, keys: 'e' },
  { why: 'extends to the top', before: at('c'), step: Number.NEGATIVE_INFINITY, extend: true, keys: 'abc' },
  { why: 'shrinks again', before: at('d', ['b', 'c', 'd'], 'b'), step: -1, extend: true, keys: 'bc' },
])('the cursor $why', ({ before, step, extend, keys }) => {
  expect(moveCursor(rows, before, step, extend).keys.join('')).toBe(keys)
})

it('a rectangle keeps what was chosen, and may reach beyond the rows', () => {
  expect(selectBetween(rows, 3, 9, ['a', 'd'])).toEqual(['a', 'd', 'e'])
  expect(selectBetween(rows, -2, 0, [])).toEqual(['a'])
  expect(selectBetween(rows, 7, 6, [])).toEqual([])
})
