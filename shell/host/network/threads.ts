import type { Cookie, HttpClient, NetworkHandover } from '../types.ts'
import { ByteClient } from './byte-client.ts'
import { Client, createTrust } from './client.ts'
import { CookieStore } from './cookies.ts'
import { Hooks } from './hooks.ts'
import { createPublicClient } from './public-client.ts'

export interface ThreadClients {
  readonly http: HttpClient
  readonly fallback: HttpClient
  readonly publicHttp: HttpClient
  readonly bytes: ByteClient
  /** Replaces all cookies of the thread. Call this when the cookies of the main process have changed. */
  setCookies(cookies: readonly Cookie[]): void
  close(): Promise<void>
}

/**
 * Called with the "Set-Cookie" lines of an answer. Pass them to the main process, where `cookies.receive` stores them.
 */
export type TakeCookies = (url: string, lines: readonly string[]) => void

/**
 * Creates the HTTP clients for a thread. Cookies that a service sets are stored only in this thread, unless `take` also
 * sends them to the main process.
 */
export function openThreadClients(
  { network, cookies: known }: NetworkHandover,
  take?: TakeCookies,
): ThreadClients {
  const log = () => {}
  const cookies = new CookieStore({ hosts: network.cookieHosts, cookies: known, log })
  const hooks = new Hooks(log)
  if (take) {
    const received = ({ url, setCookies }: { url: string; setCookies: readonly string[] }) => {
      if (setCookies.length > 0) take(url, setCookies)
    }
    hooks.add({ urls: ['*://*/*'], received })
  }
  const parts = { network, cookies, hooks, trust: createTrust(network.certificate) }
  const http = new Client(parts, { connections: 'shared' })
  const fallback = new Client(parts, { connections: 'fresh' })
  const publicHttp = createPublicClient(network, parts.trust)
  const bytes = new ByteClient(parts)
  return {
    http,
    fallback,
    publicHttp,
    bytes,
    setCookies: cookies => parts.cookies.replace(cookies),
    async close() {
      bytes.close()
      await Promise.all([http.close(), fallback.close(), publicHttp.close()])
    },
  }
}
