import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { IntervalRule, JobScheduler, type ScheduleSpec, type ScheduleType } from './scheduler.ts'
import { Ticker } from './ticker.ts'

const start = new Date(2026, 2, 9, 10, 15, 30, 456)

beforeEach(() => void vi.useFakeTimers({ now: start }))
afterEach(() => void vi.useRealTimers())

describe('scheduler', () => {
  it.each<{ type: ScheduleType; spec: ScheduleSpec; due: string[] }>([
    { type: 'daily', spec: { hour: 3 }, due: ['10 03:00:00.456', '11 03:00:00.456'] },
    { type: 'daily', spec: { hour: 23, minute: 30 }, due: ['09 23:30:00.456', '10 23:30:00.456'] },
    { type: 'daily', spec: { minute: 15 }, due: ['10 10:15:00.456', '11 10:15:00.456'] },
    { type: 'interval', spec: { minute: 5 }, due: ['09 10:20:30.456', '09 10:25:30.456'] },
    { type: 'interval', spec: { hour: 1, second: 1 }, due: ['09 11:15:31.456', '09 12:15:32.456'] },
  ])('$type $spec is due at $due', ({ type, spec, due }) => {
    const job = new JobScheduler(new Ticker()).scheduleJob({ type, spec, method: () => {} })!
    const times = due.map(() => {
      const time = job.formatFireTime('DD HH:mm:ss')
      const ms = job.fireTime % 1000
      job.check(job.fireTime)
      return `${time}.${ms}`
    })
    expect(times).toEqual(due)
  })

  it.each<[ScheduleType | undefined, ScheduleSpec]>([
    ['daily', { hour: 24 }],
    ['daily', { minute: 60 }],
    ['interval', { second: 1.5 }],
    [undefined, {}],
    ['interval', { hour: 0, minute: 0 }],
    ['interval', IntervalRule.getIntervalSpec(90_000_000)],
  ])('refuses %s %j', (type, spec) => {
    const cron = new JobScheduler(new Ticker())
    expect(cron.scheduleJob({ type, spec, method: () => {} })).toBeNull()
    expect(cron.fireTime).toBe(0)
  })

  it('runs what is due, whatever fails, and catches up after a gap', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const cron = new JobScheduler(new Ticker())
    const ends: unknown[] = []
    const add = (name: string, method: () => unknown) =>
      cron
        .scheduleJob({ name, spec: IntervalRule.getIntervalSpec(1000), method })!
        .on('success', value => ends.push([name, value]))
        .on('error', error => ends.push([name, error]))
    add('throws', () => {
      throw 'a'
    })
    add('bad listener', () => 1).on('success', () => {
      throw 'b'
    })
    add('rejects', () => Promise.reject('c'))
    await vi.advanceTimersByTimeAsync(1050)
    expect(ends).toEqual([
      ['throws', 'a'],
      ['bad listener', 1],
      ['rejects', 'c'],
    ])
    vi.setSystemTime(start.getTime() + 4100)
    await vi.advanceTimersByTimeAsync(450)
    expect(ends).toHaveLength(12)
    cron.removeJobs([{ name: 'throws' }, { name: 'rejects' }])
    cron.removeOne({ name: 'bad listener' })
    expect(vi.getTimerCount()).toBe(0)
  })
})

describe('ticker', () => {
  it('ticks every 150 ms, tells each second, survives a failing listener and rests without one', () => {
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
})
