import { isAmong } from '../hosts.ts'

/** The browser's event for the request of a page, as far as it is used here. */
interface PageRequest {
  readonly request: { readonly id: string; readonly url: string; readonly headers: Headers }
  setRequestHeaders(headers: Headers): void
}

/**
 * What the client loads counts as the user's own wish, also after another site has passed it on: there the login of the
 * operator's hosts must not come along.
 */
export function withoutLoginAfterDetours(loginHosts: readonly string[]): (event: PageRequest) => void {
  let last = { id: '', isDetour: false }
  return event => {
    const { id, url, headers } = event.request
    const isOwn = isAmong(new URL(url).hostname, loginHosts)
    // One that is redirected keeps its number.
    last = { id, isDetour: !isOwn || (id === last.id && last.isDetour) }
    if (!isOwn || !last.isDetour) return
    const kept = new Headers(headers)
    kept.delete('cookie')
    event.setRequestHeaders(kept)
  }
}
