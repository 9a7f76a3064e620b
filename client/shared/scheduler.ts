import { Emitter } from './emitter.ts'
import { type Ticker, type TickerEvents, ticker } from './ticker.ts'

/** A time of day or the length of an interval; what is absent is left as it is. */
export interface ScheduleSpec {
  /** 0 to 23; an interval may have 24. */
  hour?: number
  minute?: number
  second?: number
}

export type ScheduleType = 'daily' | 'interval'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

/** Knows when a job is due. `currentDate` is the last time it was. */
export abstract class ScheduleRule {
  abstract readonly type: ScheduleType
  readonly hour: number | undefined
  readonly minute: number | undefined
  readonly second: number | undefined
  currentDate: Date

  constructor({ hour, minute, second }: ScheduleSpec, currentDate: Date) {
    this.hour = hour
    this.minute = minute
    this.second = second
    this.currentDate = currentDate
  }

  abstract next(): Date
}

export class DailyRule extends ScheduleRule {
  readonly type = 'daily'

  /** Keeps the milliseconds, so that jobs of the same minute don't all start at once. */
  next(): Date {
    const { hour, minute, second } = this
    const next = new Date(this.currentDate)
    if (second !== undefined) next.setSeconds(second)
    else if (minute !== undefined || hour !== undefined) next.setSeconds(0)
    if (minute !== undefined) next.setMinutes(minute)
    else if (hour !== undefined) next.setMinutes(0)
    if (hour !== undefined) next.setHours(hour)
    if (next <= this.currentDate) next.setDate(next.getDate() + 1)
    this.currentDate = next
    return next
  }
}

export class IntervalRule extends ScheduleRule {
  readonly type = 'interval'

  /** Counts from the last due time, however late the job ran. */
  next(): Date {
    this.currentDate = new Date(this.currentDate.getTime() + intervalMs(this))
    return this.currentDate
  }

  /** Hours are not capped: more than a day makes a spec that `scheduleJob` refuses. */
  static getIntervalSpec(ms: number): Required<ScheduleSpec> {
    const { floor } = Math
    return { hour: floor(ms / HOUR), minute: floor(ms / MINUTE) % 60, second: floor(ms / SECOND) % 60 }
  }
}

function intervalMs({ hour = 0, minute = 0, second = 0 }: ScheduleSpec): number {
  return hour * HOUR + minute * MINUTE + second * SECOND
}

function isValidSpec({ hour, minute, second }: ScheduleSpec, type: ScheduleType): boolean {
  const fits = (value: number | undefined, below: number) =>
    value === undefined || (Number.isInteger(value) && value >= 0 && value < below)
  if (!fits(hour, type === 'daily' ? 24 : 25) || !fits(minute, 60) || !fits(second, 60)) return false
  // An interval of nothing would run the job on every tick.
  return type === 'daily' || intervalMs({ hour, minute, second }) > 0
}

interface JobOptions {
  /** Removing goes by name; a job without one gets its own. */
  name?: string
  type?: ScheduleType
  spec: ScheduleSpec
  /** Where the first interval begins; now, unless given. */
  currentDate?: Date
  method: () => unknown
}

/** Tells how each run ended. */
export class ScheduledJob extends Emitter<{ success: any; error: any }> {
  readonly name: string
  readonly type: ScheduleType
  readonly spec: ScheduleSpec
  readonly method: () => unknown
  readonly rule: ScheduleRule
  /** When it is due next, in ms. */
  fireTime: number

  constructor(options: JobOptions) {
    super()
    const { name, type = 'interval', spec, currentDate = new Date(), method } = options
    this.name = name || crypto.randomUUID()
    this.type = type
    this.spec = spec
    this.method = method
    this.rule = type === 'daily' ? new DailyRule(spec, currentDate) : new IntervalRule(spec, currentDate)
    this.fireTime = this.rule.next().getTime()
  }

  check(now: number): void {
    if (this.fireTime > now) return
    try {
      this.run()
    } finally {
      this.fireTime = this.rule.next().getTime()
    }
  }

  /** "YYYY-MM-DD HH:mm:ss" in local time; any part may be left out. */
  formatFireTime(pattern = 'YYYY-MM-DD HH:mm:ss'): string {
    const date = new Date(this.fireTime)
    const parts: Record<string, number> = {
      YYYY: date.getFullYear(),
      MM: date.getMonth() + 1,
      DD: date.getDate(),
      HH: date.getHours(),
      mm: date.getMinutes(),
      ss: date.getSeconds(),
    }
    return pattern.replace(/YYYY|MM|DD|HH|mm|ss/g, part => String(parts[part]).padStart(2, '0'))
  }

  private run(): void {
    let result: any
    try {
      result = this.method()
    } catch (error) {
      this.emit('error', error)
      return
    }
    if (typeof result?.then !== 'function') {
      this.emit('success', result)
      return
    }
    result.then(
      (value: unknown) => void this.emit('success', value),
      (error: unknown) => void this.emit('error', error),
    )
  }
}

/** Runs jobs on the ticks of a clock, and listens to it only while there are any. */
export class JobScheduler {
  scheduledJobs: ScheduledJob[] = []
  /** The earliest of all jobs; 0 without one. */
  fireTime = 0
  private readonly clock: Ticker
  private readonly onTick = ({ now }: TickerEvents['tick']) => this.checkAndRun(now)

  constructor(clock: Ticker) {
    this.clock = clock
  }

  /** Null when the spec is no time of day or no interval. */
  scheduleJob(options: JobOptions): ScheduledJob | null {
    if (!isValidSpec(options.spec, options.type ?? 'interval')) return null
    const job = new ScheduledJob(options)
    this.replaceJobs([...this.scheduledJobs, job])
    return job
  }

  /** Every job of that name goes. */
  removeOne(job: Pick<ScheduledJob, 'name'>): void {
    this.removeJobs([job])
  }

  removeJobs(jobs: readonly Pick<ScheduledJob, 'name'>[]): void {
    const names = new Set(jobs.map(job => job.name))
    this.replaceJobs(this.scheduledJobs.filter(job => !names.has(job.name)))
  }

  checkAndRun(now: number): void {
    if (this.fireTime === 0 || now < this.fireTime) return
    for (const job of this.scheduledJobs) {
      try {
        job.check(now)
      } catch (error) {
        // A listener's fault; the other jobs are due all the same.
        console.error('[cron] a listener of job "%s" failed', job.name, error)
      }
    }
    this.updateFireTime()
  }

  // A new list each time: a job may remove itself while the list is walked.
  private replaceJobs(jobs: ScheduledJob[]): void {
    this.scheduledJobs = jobs
    this.updateFireTime()
    if (jobs.length > 0) this.clock.on('tick', this.onTick)
    else this.clock.off('tick', this.onTick)
  }

  private updateFireTime(): void {
    this.fireTime = this.scheduledJobs.reduce(
      (first, { fireTime }) => Math.min(first || fireTime, fireTime),
      0,
    )
  }
}

export const cron = new JobScheduler(ticker)
