import { envConfig } from '#shared/env-config.ts'
import { safeDecodeURIComponent } from '#shared/url.ts'

/** "https://pan.example/list#/video/F1?width=1200" shows the film "F1". */
export const filmOf = (url: string): string | undefined => /\/video\/([^/?#]+)/.exec(placeInDrive(url))?.[1]

/** A file that a page of the drive offers to save: the client brings it, as all others. */
export function driveFileOf(url: string): string | undefined {
  const [, fid] = /^\/list\/content\/([^/?#]+)(?:[/?#]|$)/.exec(placeInDrive(url)) ?? []
  return fid && safeDecodeURIComponent(fid)
}

/** "https://pan.example/list/#docpdf/F1" shows one document, and nothing else. */
export const isDocumentPage = (url: string): boolean =>
  /^\/list\/?#\/?(doc|docpdf|richtext)\/./.test(placeInDrive(url))

/** What stands behind the host of the drive's web site; "" for any other site. */
function placeInDrive(url: string): string {
  const { origin, href = '' } = URL.parse(url) ?? {}
  return origin === new URL(envConfig.cloudPanUrl).origin ? href.slice(origin.length) : ''
}
