import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'
import { parseXml } from '#shared/request/parse-xml.ts'
import type { HttpClient, ThreadClients } from '#shell/threads'
import { cancelled } from './transfer-errors.ts'
import type { RequestType } from './types.ts'

export interface TransferRequest {
  /** A label for error reports. */
  readonly where: string
  readonly url: string
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  /** Read from its start again when the request has to be repeated. */
  readonly body?: string | Uint8Array | AsyncIterable<Uint8Array>
  readonly successStatuses?: readonly number[]
  readonly signal: AbortSignal
}

type Stream = HttpClient['stream']
export type TransferAnswer = Awaited<ReturnType<HttpClient['stream']>>
export type SendTransfer = (request: TransferRequest) => Promise<TransferAnswer>

/** Servers that answer for the storage. Another one that refuses belongs to a network operator. */
const GENUINE_SERVERS: readonly string[] = ['CorvaneQBS', 'nginx']
/** The others hold cookies, authorisations or signed texts. */
const HARMLESS_HEADERS = ['range', 'content-range', 'content-length', 'content-type', 'etag', 'server']
const MOST_ERROR_TEXT = 4096

/** The two ways to the storage. A repeated attempt takes the second one. */
export function openRequestPaths({
  http,
  fallback,
  bytes,
}: ThreadClients): Record<RequestType, SendTransfer> {
  const first: Stream = async request => {
    const { body, headers } = request
    const isStated = body === undefined || (typeof body !== 'string' && headers?.['content-length'])
    return (isStated && (await bytes.stream({ ...request, body }))) || http.stream(request)
  }
  return {
    sorlix: request => send(first, 'QBS_ERROR_SORLIX', request),
    qbs: request => send(fallback.stream.bind(fallback), 'QBS_ERROR', request),
  }
}

async function send(stream: Stream, name: string, request: TransferRequest): Promise<TransferAnswer> {
  const { url, method, headers, body, signal, successStatuses = [200] } = request
  const started = Date.now()
  let answer: TransferAnswer
  try {
    answer = await stream({
      url,
      signal,
      ...(method && { method }),
      ...(headers && { headers }),
      ...(body !== undefined && { body }),
      // The storage goes by the signature; only links need the login.
      cookies: method === undefined,
    })
  } catch (error) {
    throw connectionError(
      error,
      name,
      `${request.where}:fetch${name === 'QBS_ERROR' ? '' : '.error'}`,
      request,
    )
  }
  if (successStatuses.includes(answer.status)) {
    const stream = guarded(answer.stream, error =>
      connectionError(
        error,
        name,
        `${request.where}:response.${name === 'QBS_ERROR' ? 'body.' : ''}error`,
        request,
      ),
    )
    return { ...answer, stream }
  }
  throw await refusal(answer, name, request, Date.now() - started)
}

/** The text of an answer that is known to be short. */
export async function textOf({ stream }: Pick<TransferAnswer, 'stream'>, most = Infinity): Promise<string> {
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of stream) {
    // It may be overwritten by the next one.
    chunks.push(Buffer.from(chunk))
    length += chunk.length
    if (length >= most) break
  }
  return Buffer.concat(chunks).toString('utf8', 0, Math.min(length, most))
}

/** Explains what breaks the body off. By hand, since a generator for each piece costs more than decrypting it. */
function guarded(
  stream: AsyncIterable<Uint8Array>,
  explain: (error: unknown) => BizError,
): AsyncIterable<Uint8Array> {
  const broken = (error: unknown) => {
    throw explain(error)
  }
  return {
    [Symbol.asyncIterator]() {
      const pieces = stream[Symbol.asyncIterator]()
      return {
        next: () => pieces.next().catch(broken),
        return: async () => (await pieces.return?.()) ?? { done: true, value: undefined },
      }
    },
  }
}

function connectionError(error: any, name: string, where: string, request: TransferRequest): BizError {
  if (request.signal.aborted) return cancelled()
  // A body that could not be read has told its own reason.
  const reason = [error, error?.cause, error?.cause?.cause].find(one => one instanceof BizError)
  if (reason) return reason
  // Nobody here gave up, so the other side did.
  const code = error?.code === 'ABORTED' ? 'ECONNRESET' : error?.code
  const lines = {
    url: withoutQuery(request.url),
    requestHeader: harmless(request.headers),
    reason: error?.message,
  }
  return new BizError({ name, code, where, message: toLines(lines) }, { code, message: error?.message })
}

async function refusal(
  answer: TransferAnswer,
  name: string,
  request: TransferRequest,
  costTime: number,
): Promise<BizError> {
  const { status, statusText, headers } = answer
  const type = headers['content-type'] ?? ''
  const isText = /text|xml|json/.test(type)
  const text = isText ? await textOf(answer, MOST_ERROR_TEXT).catch(() => '') : ''
  if (!isText) answer.cancel()
  const xml = type.startsWith('application/xml') ? await parseXml(text).catch(() => undefined) : undefined
  const { server } = headers
  const fakeServer = name === 'QBS_ERROR' && server !== undefined && !isGenuine(server)
  const lines = {
    ...(name === 'QBS_ERROR' && { fakeServer }),
    url: withoutQuery(request.url),
    costTime,
    requestHeader: harmless(request.headers),
    originStack: text,
    responseHeader: harmless(headers),
  }
  return new BizError({
    name,
    code: xml?.Code || `${status}:${statusText}`,
    status,
    where: `${request.where}:response.status`,
    message: toLines(lines),
    ...(fakeServer && { tips: '请求被运营商拦截', level: EErrorLevel.Level1 }),
  })
}

function isGenuine(server: string): boolean {
  return GENUINE_SERVERS.some(name => server === name || server.startsWith(`${name}/`))
}

function harmless(headers: Readonly<Record<string, string>> = {}): string {
  const kept = Object.entries(headers).filter(([name]) => HARMLESS_HEADERS.includes(name.toLowerCase()))
  return JSON.stringify(Object.fromEntries(kept))
}

function toLines(fields: Readonly<Record<string, unknown>>): string {
  return Object.entries(fields)
    .map(([key, value]) => `${key}:${value};`)
    .join('\n')
}

function withoutQuery(url: string): string {
  return url.split('?', 1)[0]!
}
