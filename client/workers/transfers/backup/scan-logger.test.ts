import { expect, it, onTestFinished, vi } from 'vitest'
import { tracker } from '#shared/tracking/index.ts'
import { ScanLogger } from './scan-logger.ts'

it.each([
  { watch: 'complete', end: ['finish_scan 1', 'finish_watch 1'] },
  { watch: 'refused by the system', end: ['finish_watch 0', 'finish_scan 1'] },
])('reports every scan, and reports once whether the folder can be watched: $watch', ({ watch, end }) => {
  vi.spyOn(tracker, 'log').mockImplementation(() => {})
  const sent: string[] = []
  const scans = new ScanLogger('backup', 'specify', '/photos', event => {
    if (event.name !== 'quenta') return
    for (const { event: name, params } of event.events)
      sent.push(`${name} ${params?.['result'] ?? ''}`.trim())
  })
  scans.logPreOperate()
  if (watch !== 'complete') scans.logUnwatched('ENOSPC', 'no more watchers')
  scans.logFinishOperate(0, 1)
  scans.logPreOperate()
  scans.logFinishOperate(0, 1)
  expect(sent).toEqual(['pre_scan', 'pre_watch', ...end, 'pre_scan', 'finish_scan 1'])
})

it('reports the processor time of a long scan, but not of a short one', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const log = vi.spyOn(tracker, 'log').mockImplementation(() => {})
  const scans = new ScanLogger('backup', 'specify', '/photos', () => {})
  for (const seconds of [10, 1]) {
    scans.logPreOperate()
    vi.advanceTimersByTime(1000 * seconds)
    scans.logFinishOperate(0, 500)
  }
  const reports = log.mock.calls.flatMap(([{ msg, wl_avgv8 }]) => (msg === 'scan:backup' ? [wl_avgv8] : []))
  expect(reports).toEqual([5, undefined])
})
