/** One page on one day. */
export interface VisitedPage {
  readonly id: string
  readonly url: string
  readonly name: string
  /** Address of the site's picture. */
  readonly icon_url: string
  /** When it was last visited, or changed its name, in ms since 1970. */
  readonly update_time: number
  /** Visits on that day. */
  readonly count: number
}

export interface Visit {
  /** Who has been there: by now another may be signed in. */
  readonly uid: string
  readonly url: string
  readonly name: string
  readonly icon_url: string
  /** The record of a page that has only led here. */
  readonly instead?: string
}

/** As the phone has synchronised it. */
export interface Bookmark {
  readonly guid: string
  readonly name: string
  /** None for a folder. */
  readonly url?: string
  readonly is_dir: boolean
  /** Names of the folders above it, joined by U+007F. */
  readonly dir_path?: string
  readonly index: number
  readonly icon_url?: string
}

export const PATH_SEPARATOR = '\u007f'

/** The picture that most sites have; "" for what is no web page. */
export function siteIconOf(url: string): string {
  const { protocol, host } = URL.parse(url) ?? {}
  return protocol === 'http:' || protocol === 'https:' ? `${protocol}//${host}/favicon.ico` : ''
}
