import type { TabCommand, tabCommand } from './tab-command.ts'

/** What the script in a site says to its tab. */
export type SiteMessage =
  | { readonly kind: 'page'; readonly title: string; readonly icon: string }
  /** A click or key of the user. */
  | { readonly kind: 'gesture' }
  | { readonly kind: 'key'; readonly command: TabCommand }
  /** The site wanted to go there, and its tab decides what becomes of it. */
  | { readonly kind: 'go'; readonly url: string }

export interface SiteSettings {
  /** Pages of the web search begin with it; their results open beside them. */
  readonly searchPrefix: string
  /** Extensions of what is saved, not shown. */
  readonly savedExtensions: readonly string[]
}

/**
 * Runs in each frame of a site, in a world of its own: its text is sent there, so it can use nothing from outside of it.
 */
export function siteScript(
  settings: SiteSettings,
  commandOf: typeof tabCommand,
  tell: (message: SiteMessage) => void,
): void {
  const isTop = self === top

  /** Whether the browser could show it in the place of this page. */
  function staysHere(url: string): boolean {
    if (!/^https?:/i.test(url)) return /^(about|blob|data|javascript):/i.test(url)
    if (!isTop) return true
    const extension = /\.([a-z\d]+)$/i.exec(new URL(url).pathname)?.[1]?.toLowerCase()
    if (extension && settings.savedExtensions.includes(extension)) return false
    const { searchPrefix } = settings
    return !searchPrefix || !location.href.startsWith(searchPrefix) || url.startsWith(searchPrefix)
  }

  /** The browser allows 2 MB, and takes seconds for them, in which no window answers. */
  const longestAddress = 100_000

  const { navigation } = globalThis as unknown as { navigation?: EventTarget }
  navigation?.addEventListener('navigate', (event: any) => {
    const { cancelable, hashChange, formData, navigationType, destination } = event
    if (cancelable && destination.url.length > longestAddress) return event.preventDefault()
    if (!cancelable || hashChange || formData || navigationType === 'traverse' || navigationType === 'reload')
      return
    if (destination.sameDocument || staysHere(destination.url)) return
    event.preventDefault()
    tell({ kind: 'go', url: destination.url })
  })

  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, event => event.isTrusted && tell({ kind: 'gesture' }), true)
  }

  // What the site leaves alone would reach the client's own page: the browser would load it anew, or print it.
  addEventListener('keydown', event => {
    const { key, altKey, shiftKey, isTrusted, defaultPrevented } = event
    if (!isTrusted || defaultPrevented) return
    const control = (event.ctrlKey || event.metaKey) && !altKey
    const command = commandOf(event)
    const isBrowserKey =
      /^F\d+$/.test(key) ||
      (control && key.length === 1 && !(shiftKey ? /^[vz]$/i : /^[acvxyz0]$/i).test(key))
    if (!command && !isBrowserKey) return
    event.preventDefault()
    if (command) tell({ kind: 'key', command })
  })
  if (!isTop) return

  const fileName = () => {
    const name = location.pathname.split('/').at(-1)!
    try {
      return decodeURIComponent(name)
    } catch {
      return name
    }
  }
  let told = ''
  const tellPage = () => {
    const link = document.querySelector<HTMLLinkElement>('link[rel~="icon" i]')
    const icon = (link?.href || new URL('/favicon.ico', location.href).href).slice(0, 2000)
    // A document or picture that the browser shows itself is called by its file.
    const isFile = !document.title && document.contentType !== 'text/html'
    const title = (isFile ? fileName() : document.title).slice(0, 300)
    if (told === title + icon) return
    told = title + icon
    tell({ kind: 'page', title, icon })
  }
  const followPage = () => {
    tellPage()
    if (!document.head) return
    let timer = 0
    new MutationObserver(() => {
      clearTimeout(timer)
      timer = setTimeout(tellPage, 200) as unknown as number
    }).observe(document.head, { childList: true, subtree: true, characterData: true })
  }
  // Its head is whole by then; the rest of a slow page may never come. A picture or a list of news has no body.
  const arrival = new MutationObserver(() => document.body && follow())
  const follow = () => {
    arrival.disconnect()
    document.removeEventListener('DOMContentLoaded', follow)
    followPage()
  }
  // On a busy machine the script comes after a small page.
  if (document.body || document.readyState !== 'loading') followPage()
  else {
    arrival.observe(document, { childList: true, subtree: true })
    document.addEventListener('DOMContentLoaded', follow)
  }
}
