import { networkInterfaces } from 'node:os'

/** Every failed request rejects with this error. An HTTP error such as 404 is an answer, not a failure. */
export class NetworkError extends Error {
  /** "ABORTED", "TIMEOUT", "OFFLINE", "NOT_PUBLIC", "TOO_LARGE" or the system's own code. */
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'NetworkError'
    this.code = code
  }
}

const CODES: Readonly<Record<string, string>> = {
  ERR_IP_BLOCKED: 'NOT_PUBLIC',
  ERR_BUFFER_TOO_LARGE: 'TOO_LARGE',
  // Despite its name, this code doesn't mean that a request was cancelled. The HTTP package reports it when it can't
  // reach the proxy.
  UND_ERR_ABORTED: 'ECONNREFUSED',
  UND_ERR_CLOSED: 'ABORTED',
  UND_ERR_DESTROYED: 'ABORTED',
  UND_ERR_CONNECT_TIMEOUT: 'TIMEOUT',
  UND_ERR_HEADERS_TIMEOUT: 'TIMEOUT',
  UND_ERR_BODY_TIMEOUT: 'TIMEOUT',
  ETIMEDOUT: 'TIMEOUT',
  UND_ERR_SOCKET: 'ECONNRESET',
  UND_ERR_RES_CONTENT_LENGTH_MISMATCH: 'ECONNRESET',
  // For a connection, these codes mean that the other side has closed it, or that a firewall forbids it. For files they
  // have other meanings.
  EPIPE: 'ECONNRESET',
  EACCES: 'ECONNREFUSED',
  EPERM: 'ECONNREFUSED',
}

const WITHOUT_NETWORK = new Set([
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENETDOWN',
  'EADDRNOTAVAIL',
])

/**
 * `where` is shown and logged, so it must not contain the query of an address. The query of a signed link is secret.
 */
export function networkError(error: unknown, where: string): NetworkError {
  if (error instanceof NetworkError) return error
  const { code = 'UNKNOWN', message = String(error) } = (error ?? {}) as { code?: string; message?: string }
  const known = WITHOUT_NETWORK.has(code) && !hasNetwork() ? 'OFFLINE' : (CODES[code] ?? code)
  return new NetworkError(known, `${where}: ${message || code}`, error)
}

function hasNetwork(): boolean {
  return Object.values(networkInterfaces()).some(addresses => addresses?.some(address => !address.internal))
}
