import { expect, it } from 'vitest'
import { clickRow, moveCursor, type Selection, selectBetween } from './selection.ts'

const rows = ['a', 'b', 'c', 'd', 'e']
const at = (cursor: string, keys = [cursor], anchor = cursor): Selection => ({ keys, anchor, cursor })
const nothing = at('', [])

it.each([
  { why: 'a plain click selects one row', before: at('a'), key: 'c', pressed: {}, keys: 'c' },
  { why: 'Ctrl+click adds a row', before: at('a'), key: 'c', pressed: { ctrlKey: true }, keys: 'ac' },
  {
    why: 'Ctrl+click removes a selected row',
    before: at('a', ['a', 'c']),
    key: 'a',
    pressed: { ctrlKey: true },
    keys: 'c',
  },
  {
    why: 'Shift+click selects from the anchor',
    before: at('d'),
    key: 'b',
    pressed: { shiftKey: true },
    keys: 'bcd',
  },
  {
    why: 'Shift+click without an anchor selects from the first row',
    before: nothing,
    key: 'b',
    pressed: { shiftKey: true },
    keys: 'ab',
  },
  {
    why: 'Shift+click selects from the first row if the anchor is gone',
    before: at('x'),
    key: 'b',
    pressed: { shiftKey: true },
    keys: 'ab',
  },
])('$why', ({ before, key, pressed, keys }) => {
  expect(clickRow(rows, before, key, pressed).keys.join('')).toBe(keys)
})

it.each([
  { why: 'starts at the first row', before: nothing, step: 5, extend: false, keys: 'a' },
  {
    why: 'starts at the last row if it moves to the end',
    before: nothing,
    step: Number.POSITIVE_INFINITY,
    extend: false,
    keys: 'e',
  },
  { why: 'stops at the last row', before: at('d'), step: 3, extend: false, keys: 'e' },
  {
    why: 'extends the selection to the top',
    before: at('c'),
    step: Number.NEGATIVE_INFINITY,
    extend: true,
    keys: 'abc',
  },
  {
    why: 'shrinks the selection when it moves back',
    before: at('d', ['b', 'c', 'd'], 'b'),
    step: -1,
    extend: true,
    keys: 'bc',
  },
])('the keyboard cursor of a list $why', ({ before, step, extend, keys }) => {
  expect(moveCursor(rows, before, step, extend).keys.join('')).toBe(keys)
})

it('a selection rectangle adds its rows to those selected before, and may reach beyond the ends of the list', () => {
  expect(selectBetween(rows, 3, 9, ['a', 'd'])).toEqual(['a', 'd', 'e'])
  expect(selectBetween(rows, -2, 0, [])).toEqual(['a'])
  expect(selectBetween(rows, 7, 6, [])).toEqual([])
})
