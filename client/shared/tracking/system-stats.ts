/** What machine and client do, as reports tell it. Memory in MiB, shares in per cent. */
export interface LatestSysStats {
  /** Of the main process, in seconds. */
  readonly uptime: number
  readonly sysTotalmem: number
  readonly sysFreemem: number
  readonly mainCPUUsage: number
  readonly sysTotalCPUUsage: number
}

export interface AppMetric {
  readonly pid: number
  readonly type: string
  readonly percentCPUUsage: number
  readonly workingMemory: number
  readonly peakWorkingMemory: number
}

/** Means over some minutes, and what was highest in them. */
export interface SysStats extends LatestSysStats {
  readonly mainHeapTotal: number
  readonly mainHeapUsed: number
  readonly mainExternal: number
  readonly mainRss: number
  readonly sysMemPercent: number
  readonly mainMemPercent: number
  readonly peakMainRss: number
  readonly peakSysMemPercent: number
  readonly peakMainMemPercent: number
  readonly peakMainCPUUsage: number
  readonly peakSysTotalCPUUsage: number
  readonly processCount: number
  readonly appMetrics: readonly AppMetric[]
  /** How long the last reading took, in ms. */
  readonly costTime: number
}

/** Of the page that asks; it can't see its own. */
export type PageProcess = AppMetric

/** Files on the user's desktop, none of which starts the client. */
export interface ShortcutOffer {
  readonly nodes: readonly string[]
  readonly desktopPath: string
  /** What each of them starts. */
  readonly lnkInfoMap: Readonly<Record<string, string>>
}
