import { clientVersion, envConfig } from '../env-config.ts'
import { type BizError, EErrorLevel } from '../errors/biz-error.ts'
import { safeStringify } from '../errors/error-text.ts'
import { devLogger } from '../logger.ts'
import type { HttpPort } from '../request/http-port.ts'
import { maskSecrets } from '../request/mask.ts'
import { ELogCategory, getLogTypeName, type MonitorFields, type MonitorRecord } from './monitor-record.ts'

export interface MonitoringSettings {
  readonly http: HttpPort
  /** The gateway takes the two in forms of their own. */
  readonly runtime: 'page' | 'main'
  readonly deviceId: string
  /** Asked for each record, since users come and go. */
  readonly getUid?: () => string
  /** Member type, route, channel: what every record of a page tells. */
  readonly getCommonFields?: () => MonitorFields
  /** Address, title and user agent of the page. */
  readonly getPageFields?: () => MonitorFields
}

const FORMS = {
  page: { sdkVersion: '2.3.21', sendMode: 'fetch', contentType: 'text/plain', de: 1, delay: 1000 },
  main: { sdkVersion: '1.0.8', sendMode: 'https.request', contentType: 'plain/text', de: 4, delay: 3000 },
} as const

// A fault that repeats on every tick must not eat the memory while the gateway is away.
const QUEUE_LIMIT = 500
const BODY_LIMIT = 60_000
const encoder = new TextEncoder()
// For developers who ask: whoever is offline needs no line for each record.
const logger = devLogger('pryx-utils')

/** Collects monitoring records and sends them in bundles, once. It never throws and never waits for an answer. */
export class Reporter {
  private settings: MonitoringSettings | undefined
  private queue: MonitorRecord[] = []
  private timer: ReturnType<typeof setTimeout> | undefined
  private readonly session = crypto.randomUUID()

  /** What was reported before is sent now. */
  start(settings: MonitoringSettings): void {
    this.settings = settings
    this.schedule()
  }

  getCommonFields(): MonitorFields {
    return this.settings?.getCommonFields?.() ?? {}
  }

  report(record: MonitorRecord): void {
    if (!record?.category) return
    const last = this.queue.at(-1)
    if (last && isSameError(last, record)) {
      last.w_cnt = Number(last.w_cnt ?? 1) + 1
      return
    }
    this.queue.push({ w_tm: Date.now(), ...record })
    if (this.queue.length > QUEUE_LIMIT) this.queue.shift()
    this.schedule()
  }

  reportJSError(error: unknown, extra: MonitorFields = {}): void {
    // A cancellation is nobody's fault.
    if (!(error instanceof Error) || (error as Partial<BizError>).level === EErrorLevel.Level0) return
    const stack = (error.stack ?? '').split('\n').slice(1).join('\n')
    this.report({ w_msg: String(error), stack, ...extra, category: ELogCategory.JSERR })
  }

  /** Sends at once; for a page or process that ends. */
  async flush(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = undefined
    const { settings } = this
    if (!settings) return
    const records = this.queue
    this.queue = []
    const groups = Map.groupBy(records, record => record.category)
    await Promise.all([...groups.values()].flatMap(group => this.sendGroup(group, settings)))
  }

  private schedule(): void {
    if (!this.settings || this.timer !== undefined || this.queue.length === 0) return
    this.timer = setTimeout(() => void this.flush(), FORMS[this.settings.runtime].delay)
  }

  private sendGroup(group: readonly MonitorRecord[], settings: MonitoringSettings): Promise<void>[] {
    const logs = group.flatMap(record => this.complete(record, settings) ?? [])
    if (logs.length === 0) return []
    const bodies: string[][] = [[]]
    let size = 0
    for (const log of logs) {
      const line = safeStringify(log)
      const bytes = encoder.encode(line).length
      size += bytes
      if (size > BODY_LIMIT && bodies.at(-1)!.length > 0) {
        bodies.push([])
        size = bytes
      }
      bodies.at(-1)!.push(line)
    }
    return bodies.map(lines => this.send(uploadUrl(logs[0]!, settings), lines.join('\n'), settings))
  }

  private async send(url: string, text: string, { http, runtime }: MonitoringSettings): Promise<void> {
    const headers = { 'Content-Type': FORMS[runtime].contentType }
    const body = runtime === 'main' ? encodeURIComponent(text) : text
    try {
      await http.request({ url, method: 'POST', headers, body, timeout: 5000, cookies: false })
    } catch (error) {
      logger.warn('not sent', error)
    }
  }

  private complete(record: MonitorRecord, settings: MonitoringSettings): MonitorRecord | undefined {
    try {
      return this.addFields(record, settings)
    } catch (error) {
      // One record that can't be read must not take the others along.
      logger.warn('dropped', error)
      return undefined
    }
  }

  /** The record's own fields win. */
  private addFields(record: MonitorRecord, settings: MonitoringSettings): MonitorRecord {
    const { deviceId, runtime } = settings
    return shapeForUpload({
      uid: settings.getUid?.() || deviceId,
      wexid: deviceId,
      wid: deviceId,
      type: getLogTypeName(record.category),
      w_cnt: 1,
      w_rel: clientVersion(),
      w_bid: envConfig.pryxBid ?? '',
      w_frmid: this.session,
      log_src: 'jssdk',
      sdk_ver: FORMS[runtime].sdkVersion,
      ...settings.getPageFields?.(),
      ...record,
      w_send_mode: FORMS[runtime].sendMode,
    })
  }
}

function isSameError(a: MonitorRecord, b: MonitorRecord): boolean {
  return (
    a.category === ELogCategory.JSERR &&
    b.category === a.category &&
    a.w_msg === b.w_msg &&
    a.stack === b.stack
  )
}

function shapeForUpload(record: MonitorRecord): MonitorRecord {
  const log: MonitorRecord = { category: record.category }
  for (const [key, value] of Object.entries(maskSecrets(record))) {
    if (key.startsWith('_')) continue
    if (/^bl([1-9]|1[0-5])$/.test(key)) log[`w_${key}`] = value
    else if (/^c([1-9]|10)$/.test(key)) log[key] = shorten(value)
    else log[key] = value
  }
  return log
}

function shorten(value: unknown): unknown {
  const text = typeof value === 'object' ? safeStringify(value) : value
  return typeof text === 'string' ? text.slice(0, 128) : text
}

function uploadUrl(log: MonitorRecord, { runtime }: MonitoringSettings): string {
  const seconds = Math.floor(Date.now() / 1000)
  const header = {
    app: log.w_bid,
    cp: 'none',
    de: FORMS[runtime].de,
    seq: `${seconds}${Math.floor(Math.random() * 10_000)}`,
    tm: seconds,
    ud: encodeURIComponent(String(log.uid)),
    ver: log.w_rel,
    type: log.type,
    sver: log.sdk_ver,
    sign: envConfig.monitorSign ?? '',
  }
  const text = Object.entries(header).map(([key, value]) => `${key}=${value}`)
  return `${envConfig.monitorGateway}/api/v1/jssdk/upload?pryx-header=${encodeURIComponent(text.join('&'))}`
}
