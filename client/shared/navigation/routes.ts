/** What a page has and a thread has not. */
const page = globalThis as { location?: { hash: string; pathname: string } }

/** A folder title as part of a list address, where "/" and "-" have a meaning. */
export function escapePathTitle(title: string): string {
  const escaped = title.replaceAll('/', '*100').replaceAll('-', '*101').replaceAll('%', '*102')
  // Half a surrogate pair, as a cut name can end with, has no encoding.
  return encodeURIComponent(escaped.toWellFormed())
}

export function unescapePathTitle(text: string): string {
  return decodeURIComponent(text).replaceAll('*100', '/').replaceAll('*101', '-').replaceAll('*102', '%')
}

/** The address of a folder's list, from that of the list it lies in. */
export function buildFolderPath(path: string, fid: string, title: string): string {
  return fid ? `${path.replace(/\/$/, '')}/${fid}-${escapePathTitle(title)}` : path
}

/** The route after "#", without its query. */
export function getRouteHash(hash = page.location?.hash ?? ''): string {
  return hash.replace(/^#/, '').split('?')[0]!
}

/** The route without ids and titles: "/list/video", "/share/preview"; without a route the page's file name. */
export function getCurrentRouteName(hash?: string, pathname = page.location?.pathname ?? ''): string {
  const segments = getRouteHash(hash).split('/')
  if (!segments.some(Boolean)) return pathname.split('/').at(-1)!
  if (segments[1] !== 'list' && segments.findIndex(segment => /^[\w^-]{32}/.test(segment)) === 2) {
    return [...segments.slice(0, 2), 'preview'].join('/')
  }
  return segments.slice(0, 3).join('/')
}
