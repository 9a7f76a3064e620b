import { isWebPage } from '#shared/explorer.ts'
import type { Visit } from '#shared/explorer-records.ts'
import { bridge } from '../../foundation/bridge.ts'

/**
 * Records where one tab goes, as far as the user leads it there: a site could give itself new addresses until nothing
 * else is left in the list. A page counts once, whatever is learned of it later.
 */
export class Visits {
  private readonly uid: string
  private url = ''
  private host = ''
  private isLed = true
  private id: Promise<string> = Promise.resolve('')

  constructor(uid: string) {
    this.uid = uid
  }

  /** The user has done something that may bring another page. */
  lead(): void {
    this.isLed = true
  }

  /** A page has come, or has given itself another address: then its name is known, and is not told again. */
  enter(page: Omit<Visit, 'uid'>, isLoaded: boolean): void {
    const place = page.url.split('#', 1)[0]!
    if (!isLoaded && place === this.url) return
    this.url = place
    // What is told from now on is another page's name.
    if (isLoaded) this.id = Promise.resolve('')
    const host = URL.parse(page.url)?.host ?? ''
    if (!this.isLed && host === this.host) return
    this.host = host
    this.isLed = false
    this.id = isWebPage(page.url) ? this.add(page) : Promise.resolve('')
  }

  private add(page: Omit<Visit, 'uid'>): Promise<string> {
    return bridge.invoke('visits.add', { uid: this.uid, ...page }).catch(error => {
      console.error('[browser] visit', error)
      return ''
    })
  }

  async describe(name: string, icon_url: string): Promise<void> {
    const id = await this.id
    if (id) await bridge.invoke('visits.describe', { id, name, icon_url })
  }
}
