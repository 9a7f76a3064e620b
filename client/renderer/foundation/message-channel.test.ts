import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type MessageChannelEvents, MessageChannelService } from './message-channel.ts'

const START = 1_000_000
beforeEach(() => void vi.useFakeTimers({ now: START, toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

function open() {
  let state!: (state: 'connected' | 'disconnected') => void
  let ping!: (rtt: number) => void
  const service = new MessageChannelService({
    onMessage: () => () => {},
    onPing: callback => {
      ping = callback
      return () => {}
    },
    onStateChanged: callback => {
      state = callback
      return () => {}
    },
  })
  const events: unknown[] = []
  for (const name of ['online', 'offline', 'ping:rtt'] as const satisfies (keyof MessageChannelEvents)[]) {
    service.on(name, payload => events.push([name, payload]))
  }
  return { events, state, ping }
}

it('reports when the connection was lost, and counts several losses within a short time as one', () => {
  const { events, state } = open()
  const at = (ms: number, next: 'connected' | 'disconnected') => {
    vi.setSystemTime(START + ms)
    state(next)
    return events.splice(0)
  }
  expect(at(0, 'connected')).toEqual([['online', 0]])
  expect(at(0, 'connected')).toEqual([])
  expect(at(1000, 'disconnected')).toEqual([['offline', undefined]])
  expect(at(2000, 'connected')).toEqual([['online', START + 1000]])
  at(21_000, 'disconnected')
  expect(at(21_500, 'connected')).toEqual([['online', START + 1000]])
  at(42_000, 'disconnected')
  expect(at(42_500, 'connected')).toEqual([['online', START + 42_000]])
})

it('summarises the round-trip times of ten minutes', () => {
  const { events, ping } = open()
  ping(10)
  vi.setSystemTime(START + 599_999)
  ping(20)
  expect(events).toEqual([])
  vi.setSystemTime(START + 600_000)
  ping(60)
  ping(5)
  expect(events).toEqual([['ping:rtt', { rtt: 30, max: 60, gap: 50, count: 3 }]])
})
