import { isWebPage } from '#shared/explorer.ts'
import type { Visit } from '#shared/explorer-records.ts'
import { bridge } from '../../foundation/bridge.ts'

/** Whatever stays for longer is read; before that, a page may only have led on to another. */
const PASSING_MS = 30_000
const NONE = Promise.resolve('')

/**
 * Records where one tab goes, as far as the user leads it there: a site could give itself new addresses until nothing
 * else is left in the list. So what he does brings one page into it: the one on which the site lets him arrive.
 */
export class Visits {
  private readonly uid: string
  private url = ''
  private cameAt = 0
  /** What came into the list by his last step. Null once the site may change nothing more there. */
  private entry: Promise<string> | null = NONE
  /** The same for the page that is shown, which may be kept out of the list. */
  private shown = NONE

  constructor(uid: string) {
    this.uid = uid
  }

  /** The user has done something that may bring another page. */
  lead(): void {
    this.entry = NONE
  }

  /** A page has come, or has given itself another address: then its name is known, and is not told again. */
  enter(page: Omit<Visit, 'uid' | 'instead'>, isLoaded: boolean): void {
    const place = page.url.split('#', 1)[0]!
    if (!isLoaded && place === this.url) return
    this.url = place
    // What is told from now on is another page's name.
    this.shown = NONE
    const now = performance.now()
    if (this.entry !== NONE && now - this.cameAt > PASSING_MS) this.entry = null
    this.cameAt = now
    const { entry } = this
    if (!entry || !isWebPage(page.url)) return
    this.shown = entry.then(instead => this.add({ ...page, instead }))
    this.entry = this.shown.then(id => id || entry)
  }

  private add(page: Omit<Visit, 'uid'>): Promise<string> {
    return bridge.invoke('visits.add', { uid: this.uid, ...page }).catch(error => {
      console.error('[browser] visit', error)
      return ''
    })
  }

  async describe(name: string, icon_url: string): Promise<void> {
    const id = await this.shown
    if (id) await bridge.invoke('visits.describe', { id, name, icon_url })
  }
}
