import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { configureRequests } from '../request/index.ts'
import { IGNORE_DIR_REGS, IGNORE_FILE_REGS, matchesAny } from './ignore-lists.ts'
import { getFastShareDownInfos } from './share-downloads.ts'
import { ProgressSmoother, SizeSnapshotQueue, TransferSpeedCalculator } from './speed-meters.ts'
import { checkUploadPosition } from './upload-position.ts'

describe('the speeds of transfers', () => {
  beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_000 }))
  afterEach(() => void vi.useRealTimers())

  it.each([
    { why: 'no speed after 999 ms', span: 999, speed: undefined },
    { why: 'a speed after 1000 ms', span: 1000, speed: 5000 },
  ])('computes the speed of a transfer only after a full second: $why', ({ span, speed }) => {
    const queue = new SizeSnapshotQueue()
    queue.safeInsert({ loaded: 0, ts: 1 })
    queue.safeInsert({ loaded: 5000, ts: 1 + span })
    expect(queue.caclSpeed()).toBe(speed)
  })

  it('computes the speed from the last four seconds', () => {
    const calculator = new TransferSpeedCalculator({ snapshots: { minCalcRange: 900 } })
    calculator.resetSpeed(true)
    for (let step = 0; step < 20; step++) {
      calculator.transferredSize += step < 10 ? 100 : 1000
      vi.advanceTimersByTime(500)
    }
    expect(calculator.getRecentSpeed().speed).toBe(2000)
    calculator.resetSpeed(false)
    expect(vi.getTimerCount()).toBe(0)
  })

  it('still computes the speed after the clock is set back', () => {
    const smoother = new ProgressSmoother()
    const speeds = Array.from({ length: 8 }, (_, step) => {
      vi.advanceTimersByTime(500)
      if (step === 4) vi.setSystemTime(1_600_000_000_000)
      return smoother.updateStatus({ loaded: step * step * 100 }).avgSpeed
    })
    expect(speeds).toEqual([0, 0, 400, 600, 0, 0, 2000, 2200])
  })

  it('gives a speed of 0 when a sample comes too soon', () => {
    const smoother = new ProgressSmoother({ minShootInterval: 200 })
    smoother.updateStatus({ loaded: 0 })
    vi.advanceTimersByTime(150)
    expect(smoother.updateStatus({ loaded: 10 })).toMatchObject({ avgSpeed: 0, loaded: 10 })
  })
})

it.each([
  { name: '.git', ignored: true },
  { name: 'project.git', ignored: false },
  { name: 'node_modules', ignored: true },
])('whether the folder $name is ignored: $ignored', ({ name, ignored }) => {
  expect(matchesAny(name, IGNORE_DIR_REGS)).toBe(ignored)
})

it.each(['.DS_Store', '~$letter.docx', '._photo.jpg', 'film.mp4.vemlodownloading', 'x.xltd.cfg', 'a.tmp'])(
  'the file %s is ignored',
  name => expect(matchesAny(name, IGNORE_FILE_REGS)).toBe(true),
)

describe('the remembered upload folder', () => {
  const answer = (status: number, body: object) => async () => {
    return { status, headers: {}, body: new TextEncoder().encode(JSON.stringify(body)) }
  }
  it.each([
    { why: 'it exists', request: answer(200, { code: 0, data: { status: 1 } }), stays: true },
    {
      why: 'it is in the recycle bin',
      request: answer(200, { code: 0, data: { status: 2 } }),
      stays: false,
    },
    {
      why: 'the service does not know it',
      request: answer(400, { code: 21001 }),
      stays: false,
    },
    { why: 'it was deleted', request: answer(400, { code: 14013 }), stays: false },
    { why: 'the service fails', request: answer(500, {}), stays: true },
    {
      why: 'the service cannot be reached',
      request: () => Promise.reject(Object.assign(new Error('cut'), { code: 'ECONNRESET' })),
      stays: true,
    },
  ])('whether the last upload folder is used again if $why: $stays', async ({ request, stays }) => {
    vi.spyOn(console, 'log').mockImplementation(() => {})
    configureRequests({ http: { request }, platform: 'linux' })
    expect(await checkUploadPosition([{ fid: 'top' }, { fid: 'last' }])).toBe(stays)
  })
})

it('asks again for the download addresses of a share after ten seconds, even if the clock is set back', async () => {
  let asked = 0
  const request = async () => {
    const body = { code: 0, data: { status: 1, download_urls: [`https://a.test/${++asked}`] } }
    return { status: 200, headers: {}, body: Buffer.from(JSON.stringify(body)) }
  }
  configureRequests({ http: { request }, platform: 'linux' })
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  for (const [wait, times] of [
    [0, 1],
    [1000, 1],
    [10_000, 2],
  ] as const) {
    vi.advanceTimersByTime(wait)
    vi.setSystemTime(Date.now() - 3_600_000)
    await getFastShareDownInfos({ pwd_id: 'share' })
    expect(asked).toBe(times)
  }
  vi.useRealTimers()
})
