import { expect, it } from 'vitest'
import { partsOfFoundName } from './found-name.tsx'

it.each([
  { why: 'a name without matches', file_name: 'a&lt;b', hl: undefined, parts: ['a&lt;b'] },
  {
    why: 'a name with two matches',
    file_name: 'xaya',
    hl: 'x&lt;hl&gt;a&lt;/hl&gt;y&lt;hl&gt;a&lt;/hl&gt;',
    parts: ['x', 'a', 'y', 'a', ''],
  },
  {
    why: 'a name with markup',
    file_name: '<b>R&D</b>',
    hl: '&lt;b&gt;&lt;hl&gt;R&amp;D&lt;/hl&gt;&lt;/b&gt;',
    parts: ['<b>', 'R&D', '</b>'],
  },
  {
    why: 'a name that looks escaped but is not',
    file_name: 'a&amp;b',
    hl: '&lt;hl&gt;a&lt;/hl&gt;&amp;b',
    parts: ['', 'a', '&amp;b'],
  },
])('finds the matching parts of $why', ({ file_name, hl, parts }) => {
  expect(partsOfFoundName({ fid: '1', file_name, ...(hl && { hl_file_name: hl }) })).toEqual(parts)
})
