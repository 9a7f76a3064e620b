import { DOWNLOADS } from './link-saving/links.ts'

/** A page for the in-app browser. */
export interface BrowseRequest {
  readonly url: string
  /** False: in the tab that is shown. */
  readonly openNewTab?: boolean
  /** What led there, for analytics. */
  readonly data?: { readonly stat?: Readonly<Record<string, string>> }
}

/** What the main process remembers of the tabs, for a page that must load anew. */
export interface KeptTabs {
  readonly tabs: readonly BrowseRequest[]
  /** Its place among them. */
  readonly selected: number
}

/** Films, archives and programs are saved, not shown; only the path tells them. */
export function isForSaving(url: string): boolean {
  if (/^magnet:\?/i.test(url)) return true
  const { protocol, pathname } = URL.parse(url) ?? {}
  if (protocol !== 'http:' && protocol !== 'https:') return false
  return DOWNLOADS.has(/\.([a-z\d]+)$/i.exec(pathname!)?.[1]?.toLowerCase() ?? '')
}

export const isWebPage = (url: string): boolean => /^https?:\/\//i.test(url) && URL.canParse(url)
