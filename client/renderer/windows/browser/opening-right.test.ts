import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { OpeningRight } from './opening-right.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('lets a site open one window for each click; while one request waits for a click, refuses all others', async () => {
  const right = new OpeningRight(true)
  expect(await right.take()).toBe('own')
  const first = right.take()
  expect(await Promise.all([right.take(), right.take()])).toEqual([undefined, undefined])
  right.gesture()
  expect(await first).toBe('clicked')
  const late = right.take()
  await vi.advanceTimersByTimeAsync(5000)
  expect(await late).toBeUndefined()
  right.gesture()
  expect([await right.take(), vi.getTimerCount()]).toEqual(['clicked', 0])
})

it('a site can open one window without a click, but needs a click to open the system browser', async () => {
  const right = new OpeningRight(true)
  const outside = right.take({ clicked: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect([await outside, await right.take()]).toEqual([undefined, 'own'])
})
