import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Ticker } from './ticker.ts'

const start = new Date(2026, 2, 9, 10, 15, 30, 456)

beforeEach(() => void vi.useFakeTimers({ now: start }))
afterEach(() => void vi.useRealTimers())

it('emits "tick" every 150 ms and "timer" every second while there are listeners, even if one of them fails', () => {
  const onListenerError = vi.fn()
  const ticker = new Ticker({ onListenerError })
  expect(vi.getTimerCount()).toBe(0)
  const bad = () => {
    throw 'bad'
  }
  const ticks: number[] = []
  const timers: unknown[] = []
  ticker.on('tick', bad).on('tick', ({ snippet }) => ticks.push(snippet))
  ticker.on('timer', event => timers.push(event))
  vi.advanceTimersByTime(1050)
  expect(ticks).toEqual(Array(7).fill(150))
  expect(timers).toEqual([{ now: start.getTime() + 1050, timer: 1050 }])
  expect(onListenerError).toHaveBeenCalledTimes(7)
  vi.setSystemTime(start.getTime() - 3_600_000)
  vi.advanceTimersByTime(1050)
  expect(timers).toHaveLength(2)
  ticker.off('tick').off('timer')
  expect(vi.getTimerCount()).toBe(0)
})
