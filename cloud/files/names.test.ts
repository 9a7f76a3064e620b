import { expect, it } from 'vitest'
import { LONGEST_NAME, numberedName, takeFreeName } from './names.ts'

it('numbers a hundred thousand equal names within seconds, and leaves out numbers that are taken', () => {
  const taken = new Map([['a(2).txt', 0]])
  const names = Array.from({ length: 100_000 }, () =>
    takeFreeName(taken, 'a.txt', number => numberedName('a.txt', number, false)),
  )
  expect(names.slice(0, 3)).toEqual(['a.txt', 'a(1).txt', 'a(3).txt'])
  expect(new Set(names).size).toBe(names.length)
})

it('numbers thousands of long names within seconds that become equal when they are cut off', () => {
  const longNames = Array.from({ length: 10_000 }, (_, at) =>
    String(at).padStart(4, '0').padStart(LONGEST_NAME, 'x'),
  )
  const taken = new Map(longNames.map(name => [name, 0]))
  const names = longNames.map(name => takeFreeName(taken, name, number => numberedName(name, number, true)))
  expect(new Set([...longNames, ...names]).size).toBe(2 * longNames.length)
})
