import type { Logger } from '#shared/logger.ts'
import type { UserPreference } from '#shared/user-preference.ts'
import type { MachineLoad } from '#shell/host'

const EVERY_MS = 3000
/** Callers within a second share one reading. */
const FRESH_MS = 1000

/** Where the settings name none. */
const highLoadCriteria = { cpuThreshold: 80, memoryThreshold: 90, batteryThreshold: 20 }

interface LoadMonitorParts {
  readLoad(): Promise<MachineLoad>
  getUserPreference(): Pick<UserPreference, 'highLoadCriteria'>
  /** To all windows. */
  tell(highLoadStatus: boolean): void
  readonly log: Logger
}

/** Memory in MiB, shares in per cent. */
type SysInfo = Awaited<ReturnType<LoadMonitor['getSysInfoAsync']>>

/** Tells when the machine has little to spare, so that what can wait does. */
export class LoadMonitor {
  highLoadStatus = false
  private readonly parts: LoadMonitorParts
  private latest: Promise<MachineLoad> | undefined
  private latestFetchTime = 0
  private latestSysInfo: SysInfo | undefined
  private timer: NodeJS.Timeout | undefined

  constructor(parts: LoadMonitorParts) {
    this.parts = parts
  }

  onAppReady(): void {
    this.timer = setInterval(() => void this.look(), EVERY_MS)
  }

  stop(): void {
    clearInterval(this.timer)
  }

  /** For statistics. */
  async getSysInfoAsync() {
    const load = await this.read()
    const own = load.processes.find(({ pid }) => pid === process.pid)
    const sysInfo = {
      uptime: Math.floor(process.uptime()),
      sysTotalmem: toMib(load.totalMemory),
      sysFreemem: toMib(load.freeMemory),
      mainProcessMemoryUsage: Object.fromEntries(
        Object.entries(process.memoryUsage()).map(([name, bytes]) => [name, toMib(bytes)]),
      ),
      mainCPUUsage: rounded(own?.cpu ?? 0),
      appMetrics: load.processes.map(({ pid, type, cpu, memory, peakMemory }) => ({
        pid,
        type,
        percentCPUUsage: rounded(cpu),
        workingMemory: toMib(memory),
        peakWorkingMemory: toMib(peakMemory),
      })),
      sysTotalCPUUsage: rounded(load.cpu),
    }
    this.latestSysInfo = sysInfo
    return sysInfo
  }

  /** Without a new reading. */
  getLatestSysInfo() {
    if (!this.latestSysInfo) return undefined
    const { appMetrics: _metrics, mainProcessMemoryUsage: _memory, ...sysInfo } = this.latestSysInfo
    return sysInfo
  }

  async look(): Promise<void> {
    try {
      const { cpu, totalMemory, freeMemory, battery } = await this.read()
      const criteria = this.parts.getUserPreference().highLoadCriteria ?? highLoadCriteria
      this.onHighLoadStatusChanged(
        cpu > criteria.cpuThreshold ||
          1 - freeMemory / totalMemory > criteria.memoryThreshold / 100 ||
          (battery ?? 100) <= criteria.batteryThreshold,
      )
    } catch (error) {
      this.parts.log.error('[load] can not be read', error)
    }
  }

  private onHighLoadStatusChanged(high: boolean): void {
    if (high === this.highLoadStatus) return
    this.highLoadStatus = high
    this.parts.tell(high)
  }

  private read(): Promise<MachineLoad> {
    const now = performance.now()
    if (!this.latest || now - this.latestFetchTime >= FRESH_MS) {
      this.latest = this.parts.readLoad()
      this.latestFetchTime = now
    }
    return this.latest
  }
}

const rounded = (value: number) => Math.round(value * 100) / 100
const toMib = (bytes: number) => rounded(bytes / 1024 ** 2)
