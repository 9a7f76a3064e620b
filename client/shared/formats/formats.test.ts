import { expect, it } from 'vitest'
import { EShareExpiry } from '../enumeration.ts'
import { convertSize, formatSize, parseUnlimited, toFixedRound } from './numbers.ts'
import { formatLocalField, quotedName, quotedShortName, spelledName, unescapeHtml } from './texts.ts'
import {
  formatDuration,
  formatEventTime,
  formatTimestamp,
  getDeleteDaysText,
  getExpiryText,
} from './times.ts'

it.each([
  [-5, '0B', '0Bytes'],
  [1, '1B', '1Byte'],
  [1023, '1023B', '1023Bytes'],
  [1536, '1.5KB', '1.5KB'],
  [1048576, '1MB', '1MB'],
  [1024 ** 3 * 9.96, '10GB', '10GB'],
  [2 ** 40, '1T', '1TiB'],
  [1.5 * 2 ** 50, '1.5PiB', '1.5PiB'],
])('%d bytes are written as %s, or as %s in the long form', (bytes, short, long) => {
  expect([formatSize(bytes), formatSize(bytes, false)]).toEqual([short, long])
})

it('rounds 2.5 up to 3, converts sizes to other units, and reads "-1" as "unlimited"', () => {
  expect([toFixedRound(1.005, 2), toFixedRound(2.5, 0), toFixedRound(1e-7, 2)]).toEqual([1.01, 3, 0])
  expect(toFixedRound(Number.NaN, 2)).toBeNaN()
  expect([convertSize(1536), convertSize(3, 'XB')]).toEqual([1.5, 3072])
  expect([parseUnlimited('-1'), parseUnlimited('5')]).toEqual([Number.POSITIVE_INFINITY, '5'])
})

const time = new Date(2024, 2, 5, 7, 8, 9).getTime()
it('formats times, durations and the days until a file is deleted', () => {
  expect(formatTimestamp(time)).toBe('2024/03/05 07:08:09')
  expect(formatTimestamp(String(time), 'MM月DD日', false)).toBe('3月5日')
  expect([65, 3605, 93784].map(formatDuration)).toEqual(['01:05', '01:00:05', '01:02:03:04'])
  expect([1.9, 0.9].map(days => getDeleteDaysText(days * 86_400_000))).toEqual(['1天后删除', ''])
})

const MINUTE = 60_000
const DAY = 1440 * MINUTE
it.each([
  { left: 0, text: '' },
  { left: 30_000, text: '1分钟后过期' },
  { left: 90_000, text: '1分钟后过期' },
  { left: 61 * MINUTE, text: '1小时后过期' },
  { left: 2.9 * DAY, text: '2天后过期' },
  { left: 30 * DAY, text: '2024.04.04日过期' },
  { left: DAY, kind: EShareExpiry.forever, text: '永久有效' },
])('the expiry text of a share with $left ms left is "$text"', ({ left, kind, text }) => {
  expect(getExpiryText(time + left, kind, time)).toBe(text)
})

it('writes the size, duration and date of a file as text, and turns "&lt;" into "<"', () => {
  const file = { size: 1536, duration: 3725.4, updated_at: time, file_name: 'a' }
  const fields = ['size', 'duration', 'updated_at', 'file_name', 'md5']
  expect(fields.map(name => formatLocalField(name, file))).toEqual([
    '1.5 KB',
    '62:05',
    '2024/03/05 07:08:09',
    'a',
    '',
  ])
  expect(unescapeHtml('&lt;a&GT; &#39;&quot;&amp;lt;')).toBe('<a> \'"&amp;lt;')
})

it('says how long ago an event was, and can give its date if it was more than a day ago', () => {
  const now = new Date(2026, 2, 5, 7, 8).getTime()
  const ages = [59_000, 61_000, 3_700_000, 2 * 86_400_000 + 1]
  const textsOf = (withDate: boolean) => ages.map(age => formatEventTime(now - age, withDate, now))
  expect(textsOf(false)).toEqual(['刚刚', '1分钟前', '1小时前', '2天前'])
  expect(textsOf(true).at(-1)).toBe('2026-03-03 07:07')
})

it("right-to-left characters can't hide a file's extension or mix up a message, and long names are shortened", () => {
  expect(spelledName('a\u202egpj.exe')).toBe('agpj.exe')
  expect(spelledName(null)).toBe('')
  expect(quotedName('a\u202egpj.exe')).toBe('“agpj.exe”')
  expect(quotedName('שלום.txt')).toBe('“\u2068שלום.txt\u2069”')
  expect(quotedShortName(`${'😀'.repeat(200)}第二版.txt`)).toBe(
    `“${'😀'.repeat(20)}…${'😀'.repeat(12)}第二版.txt”`,
  )
  expect(quotedShortName('a'.repeat(40))).toBe(`“${'a'.repeat(40)}”`)
})
