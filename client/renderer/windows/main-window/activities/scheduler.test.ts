import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ActivityItem } from '#shared/activities.ts'
import { ActivityNoticeScheduler } from './scheduler.ts'

const MINUTE = 60_000
let shown: string[]
let seen: Record<string, number>
let noPicture: string[]
let hasAward: boolean
let scheduler: ActivityNoticeScheduler

beforeEach(() => {
  vi.useFakeTimers()
  shown = []
  seen = {}
  noPicture = []
  hasAward = false
  scheduler = new ActivityNoticeScheduler({
    showCount: key => seen[key] ?? 0,
    mayShow: ({ backup_activity }) => backup_activity !== '1' || hasAward,
    async show({ activity_key }) {
      if (noPicture.includes(activity_key)) return false
      shown.push(activity_key)
      return true
    },
  })
})
afterEach(() => void vi.useRealTimers())

const activity = (activity_key: string, more: Partial<ActivityItem> = {}): ActivityItem => ({
  activity_key,
  ...more,
})
const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE)

it.each([
  { first_time: [0, '5'], minutes: 5 },
  { first_time: [undefined], minutes: 60 },
  { first_time: ['abc'], minutes: 60 },
])(
  'shows the first notice after $minutes minutes if the service sends the waiting times $first_time',
  async ({ first_time, minutes }) => {
    scheduler.sendActivityNotify(first_time.map((time, at) => activity(`a${at}`, { first_time: time! })))
    await pass(minutes - 0.1)
    expect(shown).toEqual([])
    await pass(0.2)
    expect(shown).toEqual(['a0'])
  },
)

it('does not show a desktop notification too early if it is due in 30 days, which is longer than a timer can run', async () => {
  scheduler.sendActivityNotify([activity('a', { first_time: 60 * 24 * 30 })])
  await pass(60)
  expect(shown).toEqual([])
})

it('shows the next notice five minutes after the last one was closed, until all were shown', async () => {
  scheduler.sendActivityNotify([activity('a', { first_time: 1 }), activity('b'), activity('c')])
  await pass(30)
  expect(shown).toEqual(['a'])
  for (const expected of [
    ['a', 'b'],
    ['a', 'b', 'c'],
    ['a', 'b', 'c'],
  ]) {
    const before = [...shown]
    scheduler.closeSendNextNotice()
    await pass(4.9)
    expect(shown).toEqual(before)
    await pass(0.2)
    expect(shown).toEqual(expected)
  }
})

it('skips notices that were seen often enough, are not for this user or have no picture', async () => {
  seen = { often: 3, any: 99, odd: 99 }
  noPicture = ['blank']
  scheduler.sendActivityNotify([
    activity('often', { max_frequency: '3', first_time: 1 }),
    activity('award', { backup_activity: '1' }),
    activity('award too', { backup_activity: '1' }),
    activity('blank'),
    activity('any', { max_frequency: 0 }),
    activity('odd', { max_frequency: 'abc' }),
  ])
  await pass(1)
  expect(shown).toEqual(['any'])
  scheduler.closeSendNextNotice()
  await pass(5)
  expect(shown).toEqual(['any', 'odd'])
})

it('delays an activity notice that would follow right after another notice', async () => {
  scheduler.sendActivityNotify([activity('a', { first_time: 10 })])
  await pass(8)
  scheduler.noticeRenewal()
  await pass(1.5)
  scheduler.noticeRenewal()
  await pass(4.9)
  expect(shown).toEqual([])
  await pass(0.2)
  expect(shown).toEqual(['a'])

  scheduler.sendActivityNotify([activity('b', { first_time: 1 }), activity('c')])
  await pass(1)
  scheduler.closeSendNextNotice()
  await pass(1)
  scheduler.noticeRenewal()
  await pass(4.9)
  expect(shown).toEqual(['a', 'b'])
  await pass(0.2)
  expect(shown).toEqual(['a', 'b', 'c'])
})
