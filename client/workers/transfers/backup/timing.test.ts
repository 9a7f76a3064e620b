import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { BackupOptimize, EBackupMode } from '#shared/backup/preference.ts'
import { RestlessFiles } from './pending-files.ts'
import { BackupSchedule } from './schedule.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const HOUR = 3_600_000
const at = (hour: number) => new Date(2026, 2, 3, hour).getTime()

function follow(mode: EBackupMode, optimize: BackupOptimize, from: number, highLoad = false) {
  vi.setSystemTime(at(from))
  const events: string[] = []
  const log = (what: string) => () => void events.push(`${what} ${new Date().getHours()}`)
  const schedule = new BackupSchedule(mode, optimize, highLoad, { start: log('start'), stop: log('stop') })
  return { events, schedule }
}

describe('the schedule of a backup', () => {
  const office = { dailyStartSpec: { hour: 9, minute: 0 }, dailyEndSpec: { hour: 18, minute: 0 } }
  const never = { dailyStartSpec: office.dailyStartSpec, dailyEndSpec: office.dailyStartSpec }
  const night = { dailyStartSpec: { hour: 22, minute: 0 }, dailyEndSpec: { hour: 6, minute: 0 } }

  it.each<{ why: string; mode: EBackupMode; optimize: BackupOptimize; from: number; events: string[] }>([
    { why: 'at once', mode: 'EAGERLY_UPDATE', optimize: {}, from: 12, events: ['start 12'] },
    {
      why: 'during the day, when the schedule begins at noon',
      mode: 'DAILY_UPDATE',
      optimize: office,
      from: 12,
      events: ['start 12', 'stop 18', 'start 9', 'stop 18', 'start 9'],
    },
    {
      why: 'during the day, when the schedule begins in the evening',
      mode: 'DAILY_UPDATE',
      optimize: office,
      from: 20,
      events: ['stop 20', 'start 9', 'stop 18', 'start 9', 'stop 18'],
    },
    {
      why: 'during the night',
      mode: 'DAILY_UPDATE',
      optimize: night,
      from: 1,
      events: ['start 1', 'stop 6', 'start 22', 'stop 6', 'start 22'],
    },
    {
      why: 'never if the start and the end are the same time',
      mode: 'DAILY_UPDATE',
      optimize: never,
      from: 12,
      events: ['stop 12'],
    },
    {
      why: 'at once if a stored time is invalid',
      mode: 'DAILY_UPDATE',
      optimize: { ...office, dailyEndSpec: {} as typeof office.dailyEndSpec },
      from: 20,
      events: ['start 20'],
    },
    {
      why: 'once a day',
      mode: 'INTERVAL_UPDATE',
      optimize: { intervalSpec: { hour: 24 } },
      from: 12,
      events: ['start 12', 'start 12', 'start 12'],
    },
  ])('uploads files $why', ({ mode, optimize, from, events }) => {
    const followed = follow(mode, optimize, from)
    vi.advanceTimersByTime(48 * HOUR)
    expect(followed.events).toEqual(events)
    followed.schedule.close()
    expect(vi.getTimerCount()).toBe(0)
  })

  it('uploads files once a day, even after the clock was set back by a year', () => {
    const { events, schedule } = follow('INTERVAL_UPDATE', { intervalSpec: { hour: 24 } }, 12)
    vi.setSystemTime(new Date(2025, 2, 3, 12))
    vi.advanceTimersByTime(48 * HOUR + 60_000)
    expect(events).toHaveLength(3)
    schedule.close()
  })

  it('replaces a schedule only if a setting that it uses has changed', () => {
    const { schedule } = follow('INTERVAL_UPDATE', { intervalSpec: { hour: 2 }, ...office }, 12)
    expect(schedule.isFor('INTERVAL_UPDATE', { intervalSpec: { hour: 2 }, ...night })).toBe(true)
    expect(schedule.isFor('INTERVAL_UPDATE', { intervalSpec: { hour: 3 }, ...office })).toBe(false)
    expect(schedule.isFor('DAILY_UPDATE', { intervalSpec: { hour: 2 }, ...office })).toBe(false)
    schedule.close()
  })

  it('uploads files only at night, even if summer time skips the hour in which the uploads start', () => {
    vi.stubEnv('TZ', 'Europe/Berlin')
    const optimize = { dailyStartSpec: { hour: 2, minute: 30 }, dailyEndSpec: { hour: 3, minute: 10 } }
    vi.setSystemTime(new Date(2026, 2, 28, 12))
    const events: string[] = []
    const hooks = { start: () => void events.push('start'), stop: () => void events.push('stop') }
    const schedule = new BackupSchedule('DAILY_UPDATE', optimize, false, hooks)
    expect(events).toEqual(['stop'])
    vi.advanceTimersByTime(24 * HOUR)
    expect(events).toEqual(['stop', 'start', 'stop'])
    schedule.close()
    vi.unstubAllEnvs()
  })

  it('uploads files only while the load of the computer is low', () => {
    const { events, schedule } = follow('LOW_ENERGY_UPDATE', {}, 12, true)
    for (const highLoad of [true, false, false, true]) schedule.setHighLoad(highLoad)
    expect(events).toEqual(['stop 12', 'start 12', 'stop 12'])
  })
})

it('releases a file for upload when it stops changing, and once a minute if it never stops', () => {
  const taken: string[] = []
  const files = new RestlessFiles(found => void taken.push(...found.map(({ key, size }) => `${key} ${size}`)))
  const write = (key: string, size: number) =>
    files.add({ key, size, mtimeMs: size, ctimeMs: 0, birthtimeMs: 0 })
  write('saved', 1)
  for (let second = 1; second <= 62; second++) {
    write('growing', second)
    vi.advanceTimersByTime(1000)
  }
  expect(taken).toEqual(['saved 1', 'growing 60'])
  vi.advanceTimersByTime(3000)
  expect(taken).toEqual(['saved 1', 'growing 60', 'growing 62'])
  expect(files.size).toBe(0)
})
