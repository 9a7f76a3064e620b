import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { OpeningRight } from './opening-right.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('opens one window for each click, and lets only one request for a window wait for a click', async () => {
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

it("a refused link to the system's browser does not use up the one window that a site may open by itself", async () => {
  const right = new OpeningRight(true)
  const outside = right.take({ clicked: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect([await outside, await right.take()]).toEqual([undefined, 'own'])
})
