import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { RANGE_REFUSED } from '../core/answers.ts'
import { compareBody, writeBody } from './bodies.ts'
import type { LaneAnswer, LaneOptions, LaneOrder, LaneReport } from './lanes.ts'
import { sendFile } from './send-file.ts'

// Encrypting and moving bytes takes all of a thread, so large transfers get processes of their own. They decide
// nothing: the main process hears of each request and says which file to send or to write.

const open = new Map<number, { raw: IncomingMessage; response: ServerResponse; abort: AbortController }>()
let lastId = 0

process.on('disconnect', () => process.exit())
process.once('message', ({ cert, key, browserPort }: LaneOptions) => {
  const server = createServer({ cert, key }, take)
  server.requestTimeout = 0
  server.keepAliveTimeout = 75_000
  process.on('message', (order: LaneOrder | { kind: 'connection' }, socket?: Socket) => {
    if (order.kind !== 'connection') follow(order, browserPort)
    else if (socket) server.emit('connection', socket)
  })
  report({ ready: true })
})

function take(raw: IncomingMessage, response: ServerResponse): void {
  const id = ++lastId
  open.set(id, { raw, response, abort: new AbortController() })
  response.on('error', () => {})
  response.on('close', () => open.delete(id))
  report({ id, request: { method: raw.method!, url: raw.url!, headers: raw.headers } })
}

function follow(order: LaneOrder, browserPort: number): void {
  const { id } = order
  const exchange = open.get(id)
  if (!exchange) {
    // The sender has gone; the main process must not wait for his bytes.
    if (order.kind === 'write' || order.kind === 'compare') report({ id, error: 'CutOff' })
    return
  }
  const { raw, response, abort } = exchange
  const failed = (error: Error) => report({ id, error: error.name === 'Error' ? error.message : error.name })
  if (order.kind === 'write') {
    writeBody({ stream: raw, raw }, order, abort.signal).then(length => report({ id, length }), failed)
  } else if (order.kind === 'compare') {
    compareBody({ stream: raw, raw }, order).then(same => report({ id, same }), failed)
  } else if (order.kind === 'answer') answer(response, order)
  else if (order.kind === 'forward') forward(raw, response, browserPort)
  else abort.abort()
}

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
  process.send!(message)
}

/** Whatever is no plain transfer goes to the main process as it is. */
function forward(raw: IncomingMessage, response: ServerResponse, port: number): void {
  const { method, url } = raw
  // A connection of its own, for it may be cut on purpose. The other side must not close it: an early answer to a
  // long body would be lost.
  const headers = { ...raw.headers, connection: 'keep-alive' }
  const sent = httpRequest({ host: '127.0.0.1', port, method, path: url, headers, agent: false })
  sent.on('response', answer => {
    const { connection, ...headers } = answer.headers
    response.writeHead(answer.statusCode!, answer.statusMessage, headers)
    pipeline(answer, response, error => error && response.destroy())
  })
  sent.on('error', () => response.destroy())
  response.on('close', () => {
    sent.destroy()
    // The next request comes behind the rest of this body.
    raw.unpipe().resume()
  })
  raw.pipe(sent)
}
