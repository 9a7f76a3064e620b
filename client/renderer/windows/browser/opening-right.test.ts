import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { OpeningRight } from './opening-right.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('keeps at most one window of a site waiting for a click, and gives each click to one', async () => {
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

it('keeps what a site may open by itself when something needs a click that does not come', async () => {
  const right = new OpeningRight(true)
  const outside = right.take({ clicked: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect([await outside, await right.take()]).toEqual([undefined, 'own'])
})
