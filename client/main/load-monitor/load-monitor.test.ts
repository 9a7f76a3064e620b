import { expect, it } from 'vitest'
import type { UserPreference } from '#shared/user-preference.ts'
import { LoadMonitor } from './load-monitor.ts'

const calm = { cpu: 10, totalMemory: 100, freeMemory: 50, battery: null }

it.each([
  { why: 'nothing is scarce', load: {}, high: false },
  { why: 'the processors are busy', load: { cpu: 81 }, high: true },
  { why: 'there is little free memory', load: { freeMemory: 9 }, high: true },
  { why: 'the battery is nearly empty', load: { battery: 20 }, high: true },
  {
    why: 'the settings allow a higher load',
    load: { cpu: 81 },
    highLoadCriteria: { cpuThreshold: 85, memoryThreshold: 90, batteryThreshold: 20 },
    high: false,
  },
])('finds out whether the computer has a high load when $why', async ({ load, highLoadCriteria, high }) => {
  const reports: boolean[] = []
  const monitor = new LoadMonitor({
    readLoad: async () => ({ ...calm, ...load }),
    readProcesses: async () => [],
    getUserPreference: () => ({ highLoadCriteria }) as UserPreference,
    report: high => void reports.push(high),
    log: console,
  })
  await monitor.look()
  await monitor.look()
  expect([monitor.highLoadStatus, reports]).toEqual([high, high ? [true] : []])
})
