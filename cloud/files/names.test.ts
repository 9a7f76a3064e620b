import { expect, it } from 'vitest'
import { numberedName, takeFreeName } from './names.ts'

it('numbers a hundred thousand equal names within seconds, and leaves out numbers that are taken', () => {
  const taken = new Map([['a(2).txt', 0]])
  const names = Array.from({ length: 100_000 }, () =>
    takeFreeName(taken, 'a.txt', number => numberedName('a.txt', number, false)),
  )
  expect(names.slice(0, 3)).toEqual(['a.txt', 'a(1).txt', 'a(3).txt'])
  expect(new Set(names).size).toBe(names.length)
})
