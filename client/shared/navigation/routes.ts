/** Threads use this file, too, but only pages have a `location`. */
const page = globalThis as { location?: { hash: string; pathname: string } }

/**
 * Characters that can't stand in the address of a list, each with the text that replaces it. For example, "/" and "-"
 * have a meaning there, and the router finds no list if the address contains the invisible line break U+2028 or U+2029.
 */
const CODES = [
  ['/', '*100'],
  ['-', '*101'],
  ['%', '*102'],
  ['\u2028', '*u2028'],
  ['\u2029', '*u2029'],
] as const

/** Escapes a folder title for the address of a list. */
export function escapePathTitle(title: string): string {
  const escaped = CODES.reduce((text, [character, code]) => text.replaceAll(character, code), title)
  // A title that was shortened can end with half a character. `encodeURIComponent` would throw an error, so
  // `toWellFormed` replaces the half character first.
  return encodeURIComponent(escaped.toWellFormed())
}

export function unescapePathTitle(text: string): string {
  return CODES.reduce(
    (title, [character, code]) => title.replaceAll(code, character),
    decodeURIComponent(text),
  )
}

/** Returns the address of the list that shows a folder. `path` is the address of its parent folder's list. */
export function buildFolderPath(path: string, fid: string, title: string): string {
  return fid ? `${path.replace(/\/$/, '')}/${fid}-${escapePathTitle(title)}` : path
}

/** The route after "#", without its query. */
export function getRouteHash(hash = page.location?.hash ?? ''): string {
  return hash.replace(/^#/, '').split('?')[0]!
}

/**
 * Returns the route without ids and titles: "/list/video", "/share/preview". On a page without routes, returns the
 * page's file name.
 */
export function getCurrentRouteName(hash?: string, pathname = page.location?.pathname ?? ''): string {
  const segments = getRouteHash(hash).split('/')
  if (!segments.some(Boolean)) return pathname.split('/').at(-1)!
  if (segments[1] !== 'list' && segments.findIndex(segment => /^[\w^-]{32}/.test(segment)) === 2) {
    return [...segments.slice(0, 2), 'preview'].join('/')
  }
  return segments.slice(0, 3).join('/')
}
