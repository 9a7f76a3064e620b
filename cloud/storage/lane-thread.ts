import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import { pipeline } from 'node:stream'
import { parentPort, workerData } from 'node:worker_threads'
import { RANGE_REFUSED } from '../core/answers.ts'
import { compareBody, writeBody } from './bodies.ts'
import type { LaneAnswer, LaneOptions, LaneOrder, LaneReport } from './lanes.ts'
import { sendFile } from './send-file.ts'

// Encrypting and moving bytes takes all of a thread, so large transfers get threads of their own. They decide nothing:
// the main thread hears of each request and says which file to send or to write.

const { port, browserPort, cert, key, shared }: LaneOptions = workerData
const main = parentPort!
const open = new Map<number, { raw: IncomingMessage; response: ServerResponse; abort: AbortController }>()
let lastId = 0

const server = createServer({ cert, key, highWaterMark: 256 * 1024 }, (raw, response) => {
  const id = ++lastId
  const abort = new AbortController()
  open.set(id, { raw, response, abort })
  response.on('error', () => {})
  response.on('close', () => open.delete(id))
  report({ id, request: { method: raw.method!, url: raw.url!, headers: raw.headers } })
})
server.requestTimeout = 0
server.keepAliveTimeout = 75_000
server.on('error', () => report({ listens: false }))
server.listen({ port, host: '127.0.0.1', reusePort: shared }, () => report({ listens: true }))

main.on('message', (order: LaneOrder) => {
  const { id } = order
  const exchange = open.get(id)
  if (!exchange) {
    // The sender has gone; the main thread must not wait for his bytes.
    if (order.kind === 'write' || order.kind === 'compare') report({ id, error: 'CutOff' })
    return
  }
  const { raw, response, abort } = exchange
  const failed = (error: Error) => report({ id, error: error.name === 'Error' ? error.message : error.name })
  if (order.kind === 'write') {
    writeBody({ stream: raw, raw }, order, abort.signal).then(length => report({ id, length }), failed)
  } else if (order.kind === 'compare') {
    compareBody({ stream: raw, raw }, order).then(same => report({ id, same }), failed)
  } else if (order.kind === 'abort') abort.abort()
  else if (order.kind === 'forward') forward(raw, response)
  else answer(response, order)
})

function answer(response: ServerResponse, { status, headers, body, file }: LaneAnswer): void {
  if (status === 416) response.statusMessage = RANGE_REFUSED
  if (!file) {
    response.writeHead(status, { ...headers, 'Content-Length': Buffer.byteLength(body ?? '') }).end(body)
    return
  }
  response.writeHead(status, headers)
  sendFile(file, response).catch(() => response.destroy())
}

function report(message: LaneReport): void {
  main.postMessage(message)
}

/** Whatever is no plain transfer goes to the main thread as it is. */
function forward(raw: IncomingMessage, response: ServerResponse): void {
  const { method, url, headers } = raw
  const sent = httpRequest({ host: '127.0.0.1', port: browserPort, method, path: url, headers })
  sent.on('response', answer => {
    response.writeHead(answer.statusCode!, answer.statusMessage, answer.headers)
    pipeline(answer, response, error => error && response.destroy())
  })
  sent.on('error', () => response.destroy())
  response.on('close', () => sent.destroy())
  raw.pipe(sent)
}
