import { isAmong } from '../hosts.ts'

/** The browser's event for a request of a page, with only the fields that are used here. */
interface PageRequest {
  readonly request: { readonly id: string; readonly url: string; readonly headers: Headers }
  setRequestHeaders(headers: Headers): void
}

/**
 * Removes the user's login from requests that another site has redirected to `loginHosts`. The browser itself would
 * send the login, even in cookies that are marked "SameSite=Strict".
 */
export function withoutLoginAfterDetours(loginHosts: readonly string[]): (event: PageRequest) => void {
  let last = { id: '', isDetour: false }
  return event => {
    const { id, url, headers } = event.request
    const isOwn = isAmong(new URL(url).hostname, loginHosts)
    // If another site redirects a request to one of `loginHosts`, the request's cookies are removed. Such a request is
    // recognised by its id, which stays the same after a redirect.
    last = { id, isDetour: !isOwn || (id === last.id && last.isDetour) }
    if (!isOwn || !last.isDetour) return
    const kept = new Headers(headers)
    kept.delete('cookie')
    event.setRequestHeaders(kept)
  }
}
