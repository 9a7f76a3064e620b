import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { setClientVersion, setLocalEnvironment } from '../env-config.ts'
import type { HttpPort, HttpPortRequest } from '../request/index.ts'
import {
  appQuenta,
  createAppQuenta,
  formatLongText,
  formatPryxData,
  getFilesTrackParams,
  logPageView,
  type MonitorRecord,
  perfMark,
  reportLocalDiskStats,
  StartupMetrics,
  trackerFactory,
} from './index.ts'
import { QuentaSdk } from './quenta-sdk.ts'
import { type MonitoringSettings, Reporter } from './reporter.ts'
import { matchSdkVersion, passesRate } from './sampling.ts'

setLocalEnvironment({
  monitorGateway: 'https://m.test',
  monitorConfigSign: 'a1b2',
  analyticsCollector: 'https://c.test/collect',
})

class RecordingHttp implements HttpPort {
  readonly sent: HttpPortRequest[] = []
  /** The gateway's answer to requests for its sampling rates. */
  rates: unknown = ''
  readonly questions: string[] = []
  async request(request: HttpPortRequest) {
    const isQuestion = request.url.includes('/jconfig')
    if (isQuestion) this.questions.push(request.url)
    else this.sent.push(request)
    const body = isQuestion ? new TextEncoder().encode(JSON.stringify(this.rates)) : new Uint8Array()
    return { status: 200, headers: {}, body }
  }
  logs(): any[] {
    return this.sent.flatMap(({ body }) =>
      String(body)
        .split('\n')
        .map(line => JSON.parse(line)),
    )
  }
  queries(): Record<string, string>[] {
    return this.sent.map(({ url }) => Object.fromEntries(new URL(url).searchParams))
  }
}

beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_000 }))
afterEach(() => void vi.useRealTimers())

describe('monitoring records', () => {
  it('turns values into text in the fields that must be text', () => {
    const record = { c1: 0, c2: '', c3: { a: 1 }, c16: [1], bl1: 5, bl2: '', bl3: [1], bl4: 'x'.repeat(250) }
    expect(formatPryxData(record)).toEqual({
      c1: 0,
      c2: '',
      c3: '{"a":1}',
      c16: [1],
      bl2: '',
      bl3: '[1]',
      bl4: record.bl4,
    })
    expect(formatLongText({ bl1: 'x'.repeat(201), bl2: 'y'.repeat(200) }, true)).toEqual({
      bl1: 'x'.repeat(200),
      bl2: 'y'.repeat(200),
    })
  })

  it('keeps records until the reporter starts, then sends them by category and without secrets', async () => {
    const http = new RecordingHttp()
    const reporter = new Reporter()
    reporter.report({ category: 4, c1: 'x'.repeat(200), c12: 'y'.repeat(200), bl2: 'long', _private: 1 })
    reporter.report({ category: 101, w_res: 'https://dl.test/a?auth_key=S1', bl1: '{"passcode":"S2"}' })
    reporter.report({ category: 4, uid: 'own', w_hd: { cookie: 'S3' } })
    await vi.advanceTimersByTimeAsync(5000)
    expect(http.sent).toEqual([])
    reporter.start({ http, runtime: 'page', deviceId: 'device', getUid: () => 'user' })
    await vi.advanceTimersByTimeAsync(1000)
    expect(http.logs()).toMatchObject([
      {
        category: 4,
        type: 'resloadfail',
        uid: 'user',
        c1: 'x'.repeat(128),
        c12: 'y'.repeat(200),
        w_bl2: 'long',
      },
      { category: 4, uid: 'own', w_hd: { cookie: '***' } },
      { category: 101, type: 'jssdkidx', w_res: 'https://dl.test/a', w_bl1: '{"passcode":"***"}' },
    ])
    expect(http.logs()[0]).not.toHaveProperty('_private')
    expect(http.queries()[0]!['pryx-header']).toMatch(
      /^app=k4rpwq7s-tzendb2x&cp=none&de=1&seq=1700000006\d+&tm=1700000006&ud=user&ver=/,
    )
  })

  it('sends bodies of at most 60,000 bytes, counts repeated errors, and keeps only the last 500 records', async () => {
    const http = new RecordingHttp()
    const reporter = new Reporter()
    for (const size of [25_000, 25_000, 25_000, 70_000])
      reporter.report({ category: 100, c11: 'x'.repeat(size) })
    const error = new Error('again')
    for (let n = 0; n < 1000; n++) reporter.reportJSError(error, { c1: 'where' })
    reporter.start({ http, runtime: 'page', deviceId: 'device' })
    await vi.advanceTimersByTimeAsync(1000)
    expect(http.sent.map(({ body }) => String(body).split('\n').length)).toEqual([2, 1, 1, 1])
    expect(http.logs().at(-1)).toMatchObject({
      type: 'jserr',
      w_msg: 'Error: again',
      w_cnt: 1000,
      c1: 'where',
    })
    http.sent.length = 0
    const unreadable = Object.defineProperty({}, 'x', { enumerable: true, get: () => expect.fail() })
    reporter.report({ category: 100, bl1: unreadable })
    await vi.advanceTimersByTimeAsync(1000)
    expect(http.sent).toEqual([])
    for (let n = 0; n < 1000; n++) reporter.report({ category: 100, c1: n })
    await vi.advanceTimersByTimeAsync(1000)
    expect(http.logs()).toHaveLength(500)
    expect(http.logs().at(-1)).toMatchObject({ c1: 999 })
  })
})

describe('how monitoring records are sent', () => {
  const begin = (settings: Partial<MonitoringSettings> = {}) => {
    const http = new RecordingHttp()
    const reporter = new Reporter()
    const start = () => reporter.start({ http, runtime: 'page', deviceId: 'device', ...settings })
    return { http, reporter, start }
  }

  it('records the user and the page at the time of the event', async () => {
    let uid = 'first'
    let w_url = '/list'
    const { http, reporter, start } = begin({ getUid: () => uid, getPageFields: () => ({ w_url }) })
    start()
    reporter.report({ category: 146 })
    uid = 'second'
    w_url = '/login'
    reporter.report({ category: 146 })
    await vi.advanceTimersByTimeAsync(1000)
    expect(http.logs()).toMatchObject([
      { uid: 'first', w_url: '/list' },
      { uid: 'second', w_url: '/login' },
    ])
  })

  it('sends nothing until the page is drawn, unless the page closes first', async () => {
    const { promise: ready, resolve } = Promise.withResolvers<void>()
    const beacons: string[] = []
    const beacon = (_url: string, body = '') => body.length < 1000 && beacons.push(body) > 0
    const { http, reporter, start } = begin({ ready, beacon })
    start()
    reporter.report({ category: 100, c1: 'ends' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(beacons).toEqual([])
    void reporter.flush()
    expect(JSON.parse(beacons[0]!)).toMatchObject({ c1: 'ends', w_send_mode: 'beacon' })
    reporter.report({ category: 100, c11: 'x'.repeat(1000) })
    reporter.report({ category: 101 })
    resolve()
    await vi.advanceTimersByTimeAsync(1000)
    expect(beacons).toHaveLength(2)
    expect(http.logs()).toMatchObject([{ category: 100 }])
  })

  it('sends less than 60 kB for 2000 errors, and leaves out records that cannot be read', async () => {
    const { http, reporter, start } = begin({ hide: line => line.replaceAll('S1', '***') })
    start()
    for (let n = 0; n < 1000; n++) {
      reporter.reportJSError(new Error(`${n} of /-/S1/ ${'長'.repeat(5000)}`))
      reporter.reportJSError(new Error('again'))
    }
    const ring: Record<string, unknown> = {}
    ring['self'] = ring
    reporter.report({ category: 100, bl1: ring })
    reporter.report(
      Object.defineProperty({ category: 100 }, 'c1', { enumerable: true, get: () => expect.fail() }),
    )
    await vi.advanceTimersByTimeAsync(1000)
    const bytes = http.sent.reduce((sum, { body }) => sum + Buffer.byteLength(String(body)), 0)
    expect(bytes).toBeLessThan(60_000)
    expect(JSON.stringify(http.sent)).not.toContain('S1')
    expect(http.logs().find(log => log.w_msg === 'Error: again')).toMatchObject({ w_cnt: 1000 })
    expect(http.logs().filter(log => log.category === 100)).toHaveLength(1)
  })

  it('begins a new session after eight hours', async () => {
    const { http, reporter, start } = begin()
    start()
    reporter.report({ category: 100 })
    await vi.advanceTimersByTimeAsync(28_800_000)
    reporter.report({ category: 100 })
    await vi.advanceTimersByTimeAsync(1000)
    const [one, other] = http.logs()
    expect(one.w_frmid).not.toBe(other.w_frmid)
  })

  it("follows the operator's new sampling rates within half an hour", async () => {
    const { http, reporter, start } = begin()
    const stored = new Map<string, string>()
    const storage = {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => void stored.set(key, text),
    }
    const send = async (from: Reporter) => {
      http.sent.length = 0
      for (const category of [2, 100]) from.report({ category })
      await vi.advanceTimersByTimeAsync(1000)
      return http.logs().map(log => log.category)
    }
    http.rates = { code: 0, config: [] }
    start()
    expect(await send(reporter)).toEqual([2, 100])
    http.rates = { code: 0, config: [{ config: [{ type: 'api', category_rate: { 2: 0 } }] }] }
    await vi.advanceTimersByTimeAsync(1_800_000)
    await send(reporter)
    expect(await send(reporter)).toEqual([100])

    const next = new Reporter()
    next.start({ http, runtime: 'page', deviceId: 'device', storage })
    await vi.advanceTimersByTimeAsync(0)
    http.rates = 'nonsense'
    const third = new Reporter()
    third.start({ http, runtime: 'page', deviceId: 'device', storage })
    expect(await send(third)).toEqual([100])

    // Setting the clock back makes the sampling rates invalid. Otherwise they would stay valid for a day too long.
    vi.setSystemTime(Date.now() - 86_400_000)
    expect(await send(third)).toEqual([2, 100])

    http.rates = { code: 0, config: [] }
    http.questions.length = 0
    await vi.advanceTimersByTimeAsync(1_800_000)
    for (const page of [next, third]) await send(page)
    expect(http.questions).toEqual([expect.stringMatching(/sign%3Da1b2$/)])
  })

  it.each([
    { version: '2.3.21', range: undefined, fits: true },
    { version: '2.3.21', range: ['3.0.0'], fits: false },
    { version: '2.3.21', range: ['2.0.0', '2.9.9'], fits: true },
    { version: '2.3.21', range: ['', '2.3.20'], fits: false },
    { version: '2.3.21', range: ['2.3.21', ''], fits: true },
    { version: '2.3.21', range: '2.3.21', fits: false },
    { version: '', range: ['2.0.0', '2.9.9'], fits: false },
  ])(
    'whether sampling rates for the versions $range apply to version "$version": $fits',
    ({ version, range, fits }) => {
      expect(matchSdkVersion(version, range)).toBe(fits)
    },
  )

  it.each([
    [0, false],
    [1, true],
    ['100%', true],
    [2, true],
    ['abc', false],
    [-1, false],
    ['0%', false],
  ])('whether a sampling rate of %s lets records pass: %s', (rate, passes) => {
    expect(passesRate(rate)).toBe(passes)
  })
})

describe('measuring how long operations take', () => {
  const records: MonitorRecord[] = []
  const errors: unknown[] = []
  const tracker = trackerFactory(
    {
      report: record => void records.push(record),
      reportJSError: (error, extra) => void errors.push([String(error), extra]),
    },
    () => ({ c6: 'VIP', c7: '/list' }),
  )
  beforeEach(() => {
    records.length = 0
    errors.length = 0
  })

  it('measures the time from the first call, even if another caller ends the measurement', () => {
    const first = tracker.Monitor(100, { options: { c1: 'a' } })
    vi.advanceTimersByTime(30)
    first.append({ c2: 'b' })
    const second = tracker.Monitor(100, { withStart: true })
    expect(second).toBe(first)
    second.success({ msg: '创建成功', c7: 'own', scr: 'x' })
    tracker.Monitor(100, { key: 'other' }).fail()
    expect(records).toEqual([
      {
        category: 100,
        msg: '创建成功',
        w_succ: 1,
        wl_avgv1: 30,
        c1: 'a',
        c2: 'b',
        c6: 'VIP',
        c7: 'own',
        scr: '',
      },
      { category: 100, msg: 'fail', w_succ: 0, wl_avgv1: 0, c6: 'VIP', c7: '/list', scr: '' },
    ])
  })

  it('can restart a measurement, but reports an error if a caller continues one that is not running', () => {
    tracker.Monitor(101, { options: { c1: 'old' } })
    vi.advanceTimersByTime(30)
    tracker.Monitor(101, { forceNew: true }).success()
    tracker.Monitor(101, { withStart: true }).success()
    expect(records).toMatchObject([{ wl_avgv1: 0 }])
    expect(records[0]).not.toHaveProperty('c1')
    expect(errors).toMatchObject([
      ['Error: 无法找到缓存 monitor，忽略上报', { c1: 'category=101', bl1: '{"withStart":true}' }],
    ])
  })
})

describe('analytics of a page', () => {
  it('keeps early events until analytics are ready, and reports where on the page each event happened', async () => {
    const http = new RecordingHttp()
    const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
    const recordClick = vi.fn()
    logPageView('all', { source: 'nav' })
    appQuenta.click('no_place', {} as any)
    appQuenta.event('early')
    let uid = '1001'
    setClientVersion('9.8.7')
    createAppQuenta({
      http,
      deviceId: 'guid',
      channel: 'ch',
      getUid: () => uid,
      getSpeedLimit: () => 3,
      recordClick,
    })
    appQuenta.click('save', { c: 'bar', url: 'https://dl.test/f?sig=S1' })
    appQuenta.eventWeak('weak', { c: 'bar', d: 2 })
    appQuenta.click('last', { c: 'bar' })
    uid = ''
    appQuenta.exposure('seen', { c: 'card' })
    await vi.advanceTimersByTimeAsync(0)
    const base = { guid: 'guid', appver: '9.8.7', project_id: 'vemlo-cloud-drive-desktop' }
    const page = {
      ...base,
      page: 'page_clouddrive_weballfile',
      login_status: '1',
      vemloid: '1001',
      limit_speed: '3',
    }
    expect(http.queries()).toMatchObject([
      { ...page, c_lt: 'pageview', event_id: '2001', 'lorq-cnt': 'clouddrive.weballfile.0.0', source: 'nav' },
      { ...page, arg1: 'early', c_lt: 'event', event_id: '19999', lorq: 'clouddrive.weballfile.0.0' },
      {
        ...page,
        arg1: 'save',
        event_id: '2101',
        lorq: 'clouddrive.weballfile.bar.0',
        url: 'https://dl.test/f',
      },
      { ...page, arg1: 'weak', event_id: '19999', lorq: 'clouddrive.weballfile.bar.2', not_product_log: '1' },
      { arg1: 'last' },
      {
        arg1: 'seen',
        c_lt: 'exposure',
        login_status: '0',
        vemloid: '',
        sessionID: 'guid',
        limit_speed: 'off',
      },
    ])
    expect(complaint).toHaveBeenCalledTimes(1)
    expect(() => appQuenta.click('x', {} as any)).toThrow('[jorv] 缺少 c 位参数')

    await vi.advanceTimersByTimeAsync(600_000)
    expect(recordClick.mock.calls.map(([click]) => click.arg1)).toEqual(['no_place', 'x'])

    http.sent.length = 0
    const GiB = 1024 ** 3
    const disks = [
      { blocks: 0, used: 10 * GiB, available: 90 * GiB, mounted: 'C:', drivetype: 3 },
      { blocks: 0, used: 5, available: 5, mounted: 'D:', drivetype: 2 },
    ]
    const report = () => reportLocalDiskStats({ localDisksInfo: { diskList: disks } })
    report()
    expect(http.sent).toEqual([])
    vi.stubGlobal('navigator', { userAgent: 'Windows NT 10.0' })
    report()
    report()
    vi.unstubAllGlobals()
    await vi.advanceTimersByTimeAsync(0)
    expect(http.queries()).toMatchObject([
      { arg1: 'local_s_d', source: 'DRIVE_FIXED&C:,DRIVE_REMOVABLE&D:' },
      { arg1: 'local_s_q', total: '100.00', used: '0-10%' },
    ])
    expect(http.queries()).toHaveLength(2)
  })

  it('sends records to the server whose address is in a scanned QR code, until the code expires', async () => {
    const http = new RecordingHttp()
    const logSession = {
      nivolt_qr_session_code: 'code',
      tarvek_domain: 'log.test',
      tarvek_expired: Date.now() + 1000,
    }
    const sdk = new QuentaSdk({ http, deviceId: 'guid', deviceNumber: 'first', logSession })
    sdk.event('during')
    await vi.advanceTimersByTimeAsync(1000)
    sdk.event('after')
    await vi.advanceTimersByTimeAsync(0)
    expect(http.sent.map(({ url }) => new URL(url).host)).toEqual(['log.test', 'c.test'])
    const [during, after] = http.queries()
    expect(during).toMatchObject({ nivolt_qr_session_code: 'code', lt_web: 'jorv', dn: 'first' })
    expect(after).not.toHaveProperty('lt_web')
  })

  it('each analytics field for several files contains the values of all files, separated by commas', () => {
    const files = [
      { fid: 'f1', file_name: 'A.MP4', file_source: 'UPLOAD' },
      { fid: 'f2', dir: true, file_name: 'b' },
    ]
    expect(getFilesTrackParams(files)).toEqual({
      file_source: 'UPLOAD,',
      file_type: 'video,folder',
      file_ext: 'mp4,',
      file_id: 'f1,f2',
    })
  })
})

it('measures how long the steps of the start take, and returns no times after the start', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const metrics = new StartupMetrics()
  expect(perfMark.getMarks().map(mark => mark.name)).toEqual(['app/timeOrigin', 'app/willLoadModule'])
  metrics.setMarks('main-process', [
    { name: 'app/ready', startTime: 100 },
    { name: 'app/createWindow', startTime: 100.2 },
    { name: 'app/loadUrl', startTime: 100.2 },
    { name: 'win/timeOrigin', startTime: 150 },
  ])
  metrics.setMarks('main', [
    { name: 'win/timeOrigin', startTime: 1 },
    { name: 'win/didRender', startTime: 100 },
    { name: 'win/didRender', startTime: 400 },
  ])
  expect(metrics.computedStartupMetrics()).toMatchObject({
    isStartup: true,
    timers: { appCreateWindow: 1, appLoadUrl: 0, h5StartupReady: 250, winCreateReady: 50, willRender: 0 },
  })
  metrics.setStartup(false)
  expect(metrics.computedStartupMetrics()).toEqual({ isStartup: false })
})
