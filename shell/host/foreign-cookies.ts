import { isAmong } from '../hosts.ts'
import type { Browser } from './browser.ts'
import type { Session } from './browser-protocol.ts'
import type { Cookie } from './types.ts'

/** Speaks with a web view that shows nothing yet; `mark` ends the address that it shows meanwhile. */
async function withGuest<T>(
  browser: Browser,
  mark: string,
  work: (guest: Session) => Promise<T>,
): Promise<T> {
  const { session } = browser
  const { targetInfos } = await session.send('Target.getTargets', { filter: [{}] })
  const view = targetInfos.find(({ type, url }: any) => type === 'webview' && url.endsWith(`#${mark}`))
  if (!view) throw new Error('The web view is gone')
  const { sessionId } = await session.send('Target.attachToTarget', {
    targetId: view.targetId,
    flatten: true,
  })
  try {
    return await work(browser.program.protocol.session(sessionId))
  } finally {
    session.tell('Target.detachFromTarget', { sessionId })
  }
}

/** "name=value; …", as the browser itself would send them to the address; none when it lies on another site than the page. */
export async function siteCookies(
  browser: Browser,
  mark: string,
  url: string,
  page: string,
): Promise<string> {
  if ((await siteOf(url)) !== (await siteOf(page))) return ''
  return withGuest(browser, mark, async guest => {
    const { cookies } = await guest.send('Network.getCookies', { urls: [url] })
    return cookies.map(({ name, value }: any) => `${name}=${value}`).join('; ')
  })
}

/** The part of the name that somebody has registered: "films.example" for "www.films.example". */
async function siteOf(url: string): Promise<string> {
  // The network has loaded it long since; before the browser starts it would take time.
  const { getPublicSuffix } = await import('tough-cookie')
  const { hostname } = new URL(url)
  return getPublicSuffix(hostname, { allowSpecialUseDomain: true, ignoreError: true }) ?? hostname
}

/**
 * The operator's own pages know the user in a foreign window as they do in the client. The cookies are those of now:
 * what an earlier user left there goes first.
 */
export function signInForeign(
  browser: Browser,
  mark: string,
  cookies: readonly Cookie[],
  cookieHosts: readonly string[],
): Promise<void> {
  return withGuest(browser, mark, async guest => {
    const { cookies: known } = await guest.send('Network.getAllCookies')
    for (const { name, domain, path } of known) {
      if (isAmong(domain.replace(/^\./, ''), cookieHosts)) {
        await guest.send('Network.deleteCookies', { name, domain, path })
      }
    }
    if (cookies.length) await guest.send('Network.setCookies', { cookies: cookies.map(toBrowser) })
  })
}

/**
 * With a domain it would hold for all names below it as well; an address stands for one host. No other site's page may
 * act with them, whether by a request, a form or a link.
 */
function toBrowser({ expirationDate, domain, ...cookie }: Cookie): object {
  const scope = domain.startsWith('.') ? { domain } : { url: `https://${domain}${cookie.path}` }
  return {
    ...cookie,
    ...scope,
    sameSite: 'Strict',
    ...(expirationDate !== undefined && { expires: expirationDate }),
  }
}
