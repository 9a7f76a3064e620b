/**
 * What the request layer needs of the network. The shell's clients fit, in pages (`shell`) as in the main process
 * and its threads; a test gives its own.
 */
export interface HttpPort {
  /** Failures without an answer reject with a `code`: "ABORTED", "TIMEOUT", "OFFLINE" or the system's own. */
  request(request: HttpPortRequest): Promise<HttpPortResponse>
}

export interface HttpPortRequest {
  url: string
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
  /** For the whole exchange, in ms. */
  timeout: number
  signal?: AbortSignal
  /** False: neither sends nor stores cookies. */
  cookies?: boolean
}

export interface HttpPortResponse {
  readonly status: number
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>
  readonly body: Uint8Array
}
