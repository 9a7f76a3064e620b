import { envConfig } from '#shared/env-config.ts'
import type { Cookie, Cookies } from '#shell/host'

export interface LoginStatus {
  readonly login: boolean
  readonly pus?: Cookie | undefined
  readonly uid?: Cookie | undefined
}

/** Returns the service's cookies in the order of `names`. A missing cookie is undefined. */
async function getCookieByNames(cookies: Cookies, names: readonly string[]): Promise<(Cookie | undefined)[]> {
  const found = await cookies.get({ url: envConfig.cloudPanUrl })
  return names.map(name => found.find(cookie => cookie.name === name && cookie.value))
}

/** The user is signed in if there are both a session token and a user id. */
export async function readLoginStatus(cookies: Cookies): Promise<LoginStatus> {
  const [pus, uid] = await getCookieByNames(cookies, ['__pus', '__uid'])
  return { login: Boolean(pus && uid), pus, uid }
}

export async function removeLoginCookies(cookies: Cookies): Promise<void> {
  for (const name of ['__pus', '__uid']) await cookies.remove(envConfig.cloudPanUrl, name)
}
