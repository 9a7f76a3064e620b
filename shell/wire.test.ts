import { expect, it } from 'vitest'
import { aroundRows, decode, encode } from './wire.ts'

class Named {
  readonly name = 'kept'
}

it.each([
  { why: 'plain records', value: { a: [1, 'two', null, true], b: { c: '行\u2028"\u0001' } }, plain: true },
  { why: 'undefined', value: undefined, plain: false },
  { why: 'undefined beside null', value: { a: undefined, b: null, list: [undefined, null] }, plain: false },
  {
    why: 'numbers that JSON does not have',
    value: [Number.NaN, Number.POSITIVE_INFINITY, -0, 12n],
    plain: false,
  },
  { why: 'dates, one of them invalid', value: [new Date(5), new Date(Number.NaN)], plain: false },
  { why: 'bytes', value: { head: new Uint8Array([0, 255]), rest: new Uint8Array([7]).buffer }, plain: false },
  { why: 'maps and sets', value: new Map([['a', new Set([1, undefined])]]), plain: false },
  {
    why: 'fields that look like the marks of this format',
    value: { $wire: 'date', is: 5, deep: { $wire: undefined } },
    plain: false,
  },
  { why: 'a field named like a prototype', value: JSON.parse('{"__proto__":{"x":1},"y":2}'), plain: true },
])('encodes and decodes $why', ({ value, plain }) => {
  const text = encode(value)
  expect(decode(text)).toEqual(value)
  expect(text.startsWith('=')).toBe(plain)
})

it('keeps the class, name, message, code and cause of an error', () => {
  const cause = Object.assign(new Error('gone'), { code: 'ENOENT' })
  const error = Object.assign(new TypeError('failed', { cause }), { code: 'E1', path: '/a', retry: () => {} })
  const copy = decode(encode({ error })).error
  expect(copy).toBeInstanceOf(Error)
  expect(copy).toMatchObject({ name: 'TypeError', message: 'failed', code: 'E1', path: '/a' })
  expect(copy.cause).toMatchObject({ message: 'gone', code: 'ENOENT' })
  expect({ ...copy }).toEqual({ code: 'E1', path: '/a' })
  expect(decode(encode(new Error('stopped', { cause: () => {} }))).message).toBe('stopped')
})

it('keeps the fields of an object but not its class, and refuses functions', () => {
  expect(decode(encode(new Named()))).toEqual({ name: 'kept' })
  expect(() => encode({ run: () => {} })).toThrow("can't cross")
})

it.each(['', '[1,null],[2,{"a":[]}]'])('decodes rows of values as records: %s', rows => {
  const [head, tail] = aroundRows(['id', 'info'])
  const records = JSON.parse(`[${rows}]`).map(([id, info]: unknown[]) => ({ id, info }))
  expect(decode(`*[null,${head}${rows}${tail}]`)).toEqual([null, records])
})
