import { convertSize, toFixedRound } from '../formats/numbers.ts'

interface SizeSample {
  readonly loaded: number
  readonly total?: number
  readonly progress?: number
  readonly ts?: number
}

interface SizeSnapshot extends SizeSample {
  readonly ts: number
  /** Time since the previous sample, in ms. */
  readonly used: number
  /** Bytes since the previous sample. */
  readonly sizeSnippet: number
}

interface SnapshotSettings {
  /** The shortest time between two samples, in ms. A sample that comes earlier is ignored. */
  readonly minShootInterval: number
  /** The speed is the average over this time, in ms. */
  readonly timeRange: number
  /** How long samples are kept, in ms. */
  readonly maxShootRange: number
  /** The speed is unknown until the samples cover this time, in ms. */
  readonly minCalcRange: number
}

const DEFAULTS: SnapshotSettings = {
  minShootInterval: 0,
  timeRange: 4000,
  maxShootRange: 10_000,
  minCalcRange: 1000,
}

export class SizeSnapshotQueue {
  snapShootQueue: SizeSnapshot[] = []
  readonly config: SnapshotSettings

  constructor(settings: Partial<SnapshotSettings> = {}) {
    this.config = { ...DEFAULTS, ...settings }
  }

  safeInsert(sample: SizeSample): SizeSnapshot | undefined {
    const ts = sample.ts ?? Date.now()
    const last = this.getLastOne()
    if (last && ts - last.ts < this.config.minShootInterval) return undefined
    const used = last ? ts - last.ts : 0
    const sizeSnippet = last ? sample.loaded - last.loaded : 0
    const stored = { ...sample, ts, used, sizeSnippet }
    this.snapShootQueue = this.snapShootQueue.filter(one => ts - one.ts < this.config.maxShootRange)
    this.snapShootQueue.push(stored)
    return stored
  }

  /** Bytes a second. */
  caclSpeed(): number | undefined {
    const last = this.getLastOne()
    const first = last && this.snapShootQueue.find(one => last.ts - one.ts <= this.config.timeRange)
    if (!first || last.ts === first.ts || last.ts - first.ts < this.config.minCalcRange) return undefined
    return ((last.loaded - first.loaded) / (last.ts - first.ts)) * 1000
  }

  reset(): void {
    this.snapShootQueue = []
  }

  getLastOne(): SizeSnapshot | undefined {
    return this.snapShootQueue.at(-1)
  }

  serialize() {
    const queue = this.snapShootQueue
    return {
      name: 'SizeNapShoot',
      count: queue.length,
      sizeChangeCount: queue.filter(one => one.sizeSnippet > 0).length,
      firstOne: queue[0]?.ts,
      lastOne: queue.at(-1)?.ts,
      currLoaded: queue.at(-1)?.loaded,
      simpleQueue: queue.map(({ used, sizeSnippet }) => ({
        used,
        add: sizeSnippet && convertSize(sizeSnippet, 'MB'),
      })),
      config: this.config,
    }
  }
}

interface SpeedStatus extends SizeSample {
  readonly ts: number
  readonly avgSpeed: number
  /** Change compared with the previous speed, in percent. */
  readonly speedRate?: number
  /** In ms. */
  readonly remainTime?: number
}

const STATUS_INTERVAL_MS = 200

export class ProgressSmoother {
  readonly statusQueue: SizeSnapshotQueue
  private lastStatus: SpeedStatus | undefined
  private lastStatusUpdateTime = 0

  constructor(settings: Partial<SnapshotSettings> = {}) {
    this.statusQueue = new SizeSnapshotQueue(settings)
  }

  updateStatus({ total, loaded }: { total?: number; loaded: number }): SpeedStatus {
    const now = Date.now()
    // If the clock was set back, the earlier samples are useless, and the measurement starts again.
    if (now < this.lastStatusUpdateTime) this.reset()
    const progress = total ? toFixedRound((loaded / total) * 100, 1) : 0
    const item = { ...(total !== undefined && { total }), loaded, progress, ts: now }
    const stored = this.statusQueue.safeInsert(item)
    if (!stored || !this.lastStatus || this.lastStatusUpdateTime === 0) {
      this.lastStatusUpdateTime = now
      this.lastStatus = { ...(stored ?? item), avgSpeed: 0 }
      return this.lastStatus
    }
    const before = this.lastStatus.avgSpeed
    if (now - this.lastStatusUpdateTime < STATUS_INTERVAL_MS && before !== 0) return this.lastStatus
    const speed = this.statusQueue.caclSpeed() ?? 0
    this.lastStatusUpdateTime = now
    this.lastStatus = {
      ...stored,
      avgSpeed: speed,
      speedRate: before > 0 ? (100 * (speed - before)) / before : 0,
      ...(total !== undefined && { remainTime: (total - loaded) / (speed / 1000) }),
    }
    return this.lastStatus
  }

  reset(): void {
    this.statusQueue.reset()
    this.lastStatus = undefined
    this.lastStatusUpdateTime = 0
  }

  serialize() {
    return this.statusQueue.serialize()
  }
}

/** Measures the speed of a transfer. Its owner adds the transferred bytes to `transferredSize`. */
export class TransferSpeedCalculator {
  transferredSize = 0
  private enable = false
  private readonly loopInterval: number
  private readonly smoother: ProgressSmoother
  private lastStatus: SpeedStatus | undefined
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor({
    loopInterval = 500,
    snapshots,
  }: {
    loopInterval?: number
    snapshots?: Partial<SnapshotSettings>
  } = {}) {
    this.loopInterval = loopInterval
    this.smoother = new ProgressSmoother(snapshots)
  }

  resetSpeed(enable: boolean): void {
    clearTimeout(this.timer)
    this.smoother.reset()
    this.transferredSize = 0
    this.enable = enable
    this.step()
  }

  getRecentSpeed(): { speed: number; rate: number | undefined } {
    return { speed: this.lastStatus?.avgSpeed ?? 0, rate: this.lastStatus?.speedRate }
  }

  serialize() {
    return this.smoother.serialize()
  }

  private step(): void {
    this.lastStatus = this.smoother.updateStatus({ loaded: this.transferredSize })
    if (this.enable) this.timer = setTimeout(() => this.step(), this.loopInterval)
  }
}
