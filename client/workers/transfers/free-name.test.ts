import { expect, it } from 'vitest'
import { takeFreeName } from './free-name.ts'

it('numbers thousands of long names within seconds that become equal when they are cut off', () => {
  const longNames = Array.from({ length: 30_000 }, (_, at) => String(at).padStart(5, '0').padStart(250, 'x'))
  const taken = new Map(longNames.map(name => [name, 0]))
  const names = longNames.map(name => takeFreeName(name, taken, { mostLetters: 250 }))
  expect(new Set([...longNames, ...names]).size).toBe(2 * longNames.length)
  expect(Math.max(...names.map(name => name.length))).toBe(250)
})
