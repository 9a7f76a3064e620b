import { devLogger } from '../logger.ts'

interface PerfMark {
  readonly name: string
  /** In ms since 1970. */
  readonly startTime: number
}

interface PerfRecorder {
  mark(name: string): void
  getMarks(): PerfMark[]
}

interface TimedEntry {
  readonly name: string
  readonly startTime: number
  readonly responseStart?: number
}

const logger = devLogger('pryx-utils')

const SLOT = '__vemlo_perf_mark'
const shared = globalThis as { [SLOT]?: PerfRecorder; document?: unknown; process?: unknown }

/**
 * Records when each step of the client's start took place. All scripts of a page, or all modules of a process, write
 * into the same list.
 */
export const perfMark: PerfRecorder = shared[SLOT] ?? createRecorder()
shared[SLOT] = perfMark

function createRecorder(): PerfRecorder {
  if (shared.document) return pageRecorder()
  const marks: PerfMark[] = []
  if (shared.process) marks.push({ name: 'app/timeOrigin', startTime: performance.timeOrigin })
  else console.log('perf-util loaded in UNKNOWN environment')
  return {
    mark: name => void marks.push({ name, startTime: Date.now() }),
    getMarks: () => [...marks],
  }
}

/** Reads the times that the browser has recorded, such as the first paint. */
function pageRecorder(): PerfRecorder {
  const timeline = performance as { getEntriesByType(type: any): readonly TimedEntry[] }
  const entries = (type: string) => timeline.getEntriesByType(type)
  const at = (time: number | undefined) => (time ? Math.round(performance.timeOrigin + time) : 0)
  return {
    mark: name => void performance.mark(name),
    getMarks: () => [
      { name: 'win/timeOrigin', startTime: Math.round(performance.timeOrigin) },
      { name: 'win/ttfb', startTime: at(entries('navigation')[0]?.responseStart) },
      {
        name: 'win/fp',
        startTime: at(entries('paint').find(({ name }) => name === 'first-paint')?.startTime),
      },
      ...entries('mark').map(({ name, startTime }) => ({ name, startTime: at(startTime) })),
    ],
  }
}

/** Keeps the recorded times of several processes, each in a list of its own. */
class PerfMarkStore {
  private readonly entries: [source: string, marks: readonly PerfMark[]][] = []

  setMarks(source: string, marks: readonly PerfMark[]): void {
    this.entries.push([source, marks])
  }

  /**
   * Finds the time of a step in the client's start. If several processes have reported this step, the first report
   * counts.
   */
  findEntry(name: string): PerfMark | undefined {
    for (const [, marks] of this.entries) {
      const found = marks.findLast(mark => mark.name === name)
      if (found) return found
    }
    return undefined
  }

  /**
   * The time between two steps in whole ms, rounded up. 0 if a step is missing, or if the steps are in the wrong order.
   */
  getDuration(from: string, to: string): number {
    const [start, end] = [this.findEntry(from)?.startTime, this.findEntry(to)?.startTime]
    if (!start || !end) return 0
    if (end > start) return Math.ceil(end - start)
    // Two steps can fall into the same millisecond, which is no fault. So this message only goes to the log for
    // developers.
    logger.error(`perf-mark: from(${from}=${start}) to(${to}=${end})`)
    return 0
  }
}

const TIMERS = {
  appStartupReady: ['app/timeOrigin', 'win/didRender'],
  h5StartupReady: ['win/timeOrigin', 'win/didRender'],
  appWillLoadModule: ['app/timeOrigin', 'app/willLoadModule'],
  appDidLoadModule: ['app/willLoadModule', 'app/didLoadModule'],
  appReady: ['app/didLoadModule', 'app/ready'],
  appCreateWindow: ['app/ready', 'app/createWindow'],
  appLoadUrl: ['app/createWindow', 'app/loadUrl'],
  winCreateReady: ['app/loadUrl', 'win/timeOrigin'],
  winWillLoadMainBundle: ['win/timeOrigin', 'win/willLoadMainBundle'],
  willRender: ['win/willLoadMainBundle', 'win/willRender'],
  winDidRender: ['win/willRender', 'win/didRender'],
  crashDf: ['app/willCrashInit', 'app/didCrashInit'],
  userInitDf: ['app/willUpdateLogin', 'app/createWindow'],
  winTtfb: ['app/loadUrl', 'win/ttfb'],
  winFp: ['win/ttfb', 'win/fp'],
  winLoadToOrigin: ['app/loadUrl', 'win/timeOrigin'],
  winDidLoadReady: ['win/fp', 'win/didLoadReady'],
} as const

export type StartupTimers = Record<keyof typeof TIMERS, number>

/** Computes how long each step of the client's start took. Used in the main process. */
export class StartupMetrics extends PerfMarkStore {
  /** True until the first window has reported its start. */
  private startup = true

  constructor() {
    super()
    perfMark.mark('app/willLoadModule')
  }

  setStartup(startup: boolean): void {
    this.startup = startup
  }

  computedStartupMetrics(): { isStartup: boolean; timers?: StartupTimers } {
    if (!this.startup) return { isStartup: false }
    const timers = Object.entries(TIMERS).map(([name, [from, to]]) => [name, this.getDuration(from, to)])
    return { isStartup: true, timers: Object.fromEntries(timers) }
  }
}
