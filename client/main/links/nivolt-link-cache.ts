import type { LogSession } from '#shared/tracking/index.ts'
import type { SettingsFile } from '../stores/settings-file.ts'
import { linkAmong, parseLink } from './deeplink.ts'

const KEY = 'nivolt'

interface NivoltOptions {
  readonly store: Pick<SettingsFile, 'get' | 'set' | 'delete'>
  /**
   * A link can direct analytics to one of these hosts. No other hosts are allowed, since any web page can contain such
   * a link.
   */
  readonly domains: readonly string[]
}

export class NivoltLinkCache {
  private readonly options: NivoltOptions
  private data: LogSession | undefined

  constructor(options: NivoltOptions) {
    this.options = options
  }

  /**
   * A link from a QR code can direct analytics to another host for a limited time. Uses the link in `argv`, or else the
   * stored link.
   */
  init(argv: readonly string[]): void {
    this.parse(argv)
    if (this.data) return
    const { store } = this.options
    const stored = store.get(KEY)
    this.data = this.normalise(stored)
    if (stored !== undefined && !this.data) store.delete(KEY)
  }

  parse(argvOrUrl: readonly string[] | string): void {
    const url = typeof argvOrUrl === 'string' ? argvOrUrl : linkAmong(argvOrUrl)
    const link = url === undefined ? null : parseLink(url)
    const data = link?.action === 'nivolt' ? this.normalise(link.payload) : undefined
    if (!data) return
    this.data = data
    this.options.store.set(KEY, data)
  }

  getData(): LogSession | undefined {
    return this.data && this.data.tarvek_expired >= Date.now() ? this.data : undefined
  }

  private normalise(record: unknown): LogSession | undefined {
    const { nivolt_qr_session_code, tarvek_domain, tarvek_expired } = (record ?? {}) as Record<
      string,
      unknown
    >
    const expired = Number.parseInt(String(tarvek_expired), 10)
    if (typeof nivolt_qr_session_code !== 'string' || !nivolt_qr_session_code) return undefined
    if (typeof tarvek_domain !== 'string' || !this.options.domains.includes(tarvek_domain)) return undefined
    if (!(expired >= Date.now())) return undefined
    return { nivolt_qr_session_code, tarvek_domain, tarvek_expired: expired }
  }
}
