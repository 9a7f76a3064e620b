import { envConfig } from '#shared/env-config.ts'
import { type BrowseRequest, isForSaving, isWebPage } from '#shared/explorer.ts'
import { DOWNLOADS } from '#shared/link-saving/links.ts'
import type { OpenedWindow, SiteDialog, WebView } from '#shell/page'
import { shell } from '#shell/page'
import { OpeningRight } from './opening-right.ts'
import { type SiteMessage, type SiteSettings, siteScript } from './site-script.ts'

export interface TabState {
  readonly id: number
  readonly url: string
  readonly title: string
  /** Address of a picture. */
  readonly icon: string
  readonly status: 'loading' | 'ready' | 'error'
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  /** Why there is no page. */
  readonly failure?: { readonly code: number; readonly reason: string } | undefined
  /** The site waits for an answer. */
  readonly dialog?: SiteDialog | undefined
  readonly data?: BrowseRequest['data']
}

export interface TabHooks {
  change(part: Partial<TabState>): void
  /** A window that the site has opened, or an address that belongs beside this page. */
  open(from: { readonly url: string; readonly window?: OpenedWindow }): void
  /** To the window for saving, or to the system's browser. */
  handOver(url: string): void
}

/** Another address took its place, or it became a download. */
const REPLACED = -3
const CRASHED = 0
const WEB = ['http://*/*', 'https://*/*']

/** As any site knows the browser, with the client's name behind it. */
const userAgent = () => {
  const browser = /^.*Safari\/[\d.]+/.exec(navigator.userAgent)?.[0] ?? navigator.userAgent
  return `${browser} vemlo-cloud-drive/${shell.startRecord['version']}`
}

function siteScripts() {
  const settings: SiteSettings = {
    searchPrefix: envConfig.webSearchResultPrefix ?? '',
    savedExtensions: [...DOWNLOADS],
  }
  const code = `(${siteScript})(${JSON.stringify(settings)}, tell)`
  return [{ name: 'site', urlPatterns: WEB, code, allFrames: true }]
}

/** One site with its process. The page shows it by its element, and hears what becomes of it. */
export class SiteTab {
  readonly #view: WebView
  readonly #hooks: TabHooks
  readonly #right = new OpeningRight()
  readonly #first: { readonly url: string; readonly window?: OpenedWindow }
  /** The browser puts an error page of its own in the place of a failed one: that is neither loaded nor a visit. */
  #failed = ''

  constructor(
    first: { readonly url: string; readonly window?: OpenedWindow },
    partition: string,
    hooks: TabHooks,
  ) {
    this.#first = first
    this.#hooks = hooks
    this.#view = shell.createWebView({
      partition,
      ...(!first.window && { userAgent: userAgent() }),
      scripts: siteScripts(),
    })
    this.#listen()
  }

  get element(): HTMLElement {
    return this.#view.element
  }

  /** Once the element stands in the page. */
  async start(): Promise<void> {
    const { url, window } = this.#first
    if (window) await window.attach(this.#view)
    else await this.#view.load(url)
  }

  load(url: string): void {
    void this.#view.load(url)
  }

  reload(): void {
    // What failed is not what the browser shows meanwhile.
    if (this.#failed) this.load(this.#failed)
    else this.#view.reload()
  }

  back = () => void this.#view.back()
  forward = () => void this.#view.forward()

  close(): void {
    this.#view.close()
  }

  #listen(): void {
    const view = this.#view
    const { change } = this.#hooks
    view.on('loadstart', ({ isTopLevel }) => {
      if (isTopLevel) change({ status: 'loading' })
    })
    view.on('loadabort', ({ isTopLevel, code, reason, url }) => {
      if (!isTopLevel || code === REPLACED) return
      this.#failed = url
      change({ status: 'error', url, title: '', icon: '', failure: { code, reason } })
    })
    view.on('loadcommit', ({ isTopLevel, url }) => {
      if (!isTopLevel || url === this.#failed || url === 'about:blank') return
      this.#failed = ''
      change({ url, failure: undefined, dialog: undefined })
      void this.#tellSteps()
    })
    view.on('loadstop', () => {
      if (!this.#failed) change({ status: 'ready' })
      void this.#tellSteps()
    })
    view.on('exit', ({ reason }) => {
      if (reason === 'normal') return
      this.#failed = view.url
      change({ status: 'error', failure: { code: CRASHED, reason }, dialog: undefined })
    })
    view.on('message', ({ data }) => this.#hear(data))
    view.on('newwindow', ({ url, hold }) => void this.#takeWindow(url, hold()))
    view.on('download', ({ url }) => void this.#handOver(url))
    view.on('dialog', dialog => {
      const answer: SiteDialog['answer'] = (...given) => {
        change({ dialog: undefined })
        dialog.answer(...given)
      }
      change({ dialog: { ...dialog, answer } })
    })
  }

  #hear(message: SiteMessage): void {
    switch (message.kind) {
      case 'page':
        if (!this.#failed) this.#hooks.change({ title: message.title, icon: message.icon })
        return
      case 'gesture':
        this.#right.gesture()
        return
      case 'go':
        if (isWebPage(message.url) && !isForSaving(message.url)) void this.#openBeside(message.url)
        else void this.#handOver(message.url)
    }
  }

  async #openBeside(url: string): Promise<void> {
    if (await this.#right.take()) this.#hooks.open({ url })
  }

  /** Sites that sign in by a window open an empty one first. */
  async #takeWindow(url: string, window: OpenedWindow): Promise<void> {
    const isPage = isWebPage(url) || url === '' || url === 'about:blank'
    if (isPage && !isForSaving(url) && (await this.#right.take())) {
      this.#hooks.open({ url, window })
      return
    }
    window.discard()
    if (isForSaving(url)) await this.#handOver(url)
  }

  async #handOver(url: string): Promise<void> {
    if (await this.#right.take()) this.#hooks.handOver(url)
  }

  async #tellSteps(): Promise<void> {
    const [canGoBack, canGoForward] = await Promise.all([this.#view.canGoBack(), this.#view.canGoForward()])
    this.#hooks.change({ canGoBack, canGoForward })
  }
}
