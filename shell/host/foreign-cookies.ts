import type { Browser } from './browser.ts'
import { isAmong } from './network/hosts.ts'
import type { Cookie } from './types.ts'

/**
 * The operator's own pages know the user in a foreign window as they do in the client. The cookies are those of now:
 * what an earlier user left there goes first. `mark` ends the address that the web view shows meanwhile.
 */
export async function signInForeign(
  browser: Browser,
  mark: string,
  cookies: readonly Cookie[],
  cookieHosts: readonly string[],
): Promise<void> {
  const { session } = browser
  const { targetInfos } = await session.send('Target.getTargets', { filter: [{}] })
  const view = targetInfos.find(({ type, url }: any) => type === 'webview' && url.endsWith(`#${mark}`))
  if (!view) throw new Error('The web view of the foreign window is gone')
  const { sessionId } = await session.send('Target.attachToTarget', {
    targetId: view.targetId,
    flatten: true,
  })
  const guest = browser.program.protocol.session(sessionId)
  try {
    const { cookies: known } = await guest.send('Network.getAllCookies')
    for (const { name, domain, path } of known) {
      if (isAmong(domain.replace(/^\./, ''), cookieHosts)) {
        await guest.send('Network.deleteCookies', { name, domain, path })
      }
    }
    if (cookies.length) await guest.send('Network.setCookies', { cookies: cookies.map(toBrowser) })
  } finally {
    session.tell('Target.detachFromTarget', { sessionId })
  }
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
