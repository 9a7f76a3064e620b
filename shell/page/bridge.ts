import {
  ENTRY_END,
  FIELD_END,
  FROM_PAGE,
  PACKET_LIMIT,
  type PageHost,
  type PageStart,
  TO_PAGE,
} from '../transport.ts'
import { decode, encode } from '../wire.ts'
import type { Off } from './types.ts'

declare global {
  /** The connection to the host. In the shell, it is there before the first script of a page runs. */
  var shellHost: PageHost | undefined
}

interface Waiting {
  done(value: any): void
  fail(error: unknown): void
  part?: ((value: any) => void) | undefined
  /** Parts of an answer that are still being fetched. */
  arriving: Promise<unknown>
}

/**
 * While a page starts, messages are kept until it listens to them. After that, messages without a listener are lost.
 */
const START_MS = 10_000

const host = globalThis.shellHost
const waiting = new Map<string, Waiting>()
const listeners = new Map<string, Set<(payload: any) => void>>()
const early = new Map<string, unknown[]>()
let isStarting = true
let outgoing: string[] = []
let outgoingSize = 0
let lastId = 0
let lastMessage: Promise<unknown> | null = null

/** null outside the shell, as in a test. */
export const pageStart: PageStart | null = host?.start ?? null

host?.onPacket(packet => {
  for (const entry of packet.split(ENTRY_END)) receive(entry)
})
// Early messages are kept for a certain time. This time begins only when this script runs, since a slow computer may
// need long to load the script.
if (host) {
  setTimeout(() => {
    isStarting = false
    early.clear()
  }, START_MS)
}

export function call(method: string, args: unknown[]): Promise<any> {
  return begin(FROM_PAGE.call, method, args)
}

/** Calls a method of the shell itself. The client never sees this call. */
export function ask(
  method: string,
  args: unknown[],
  options: { signal?: AbortSignal | undefined; part?: (value: any) => void } = {},
): Promise<any> {
  return begin(FROM_PAGE.ask, method, args, options)
}

export function post(channel: string, args: unknown[]): void {
  queue([FROM_PAGE.post, channel, encode(args)].join(FIELD_END))
}

export function listen(channel: string, listener: (payload: any) => void): Off {
  let known = listeners.get(channel)
  if (!known) {
    known = new Set()
    listeners.set(channel, known)
  }
  const entry = (payload: any) => listener(payload)
  known.add(entry)
  const missed = early.get(channel)
  if (missed) {
    early.delete(channel)
    // The listener gets these messages only after the caller has finished, since the caller may still be preparing what
    // the listener needs.
    queueMicrotask(() => {
      for (const payload of missed) notify(entry, payload)
    })
  }
  return () => void known.delete(entry)
}

function begin(
  kind: string,
  method: string,
  args: unknown[],
  { signal, part }: { signal?: AbortSignal | undefined; part?: (value: any) => void } = {},
): Promise<any> {
  return new Promise((done, fail) => {
    signal?.throwIfAborted()
    const id = String(++lastId)
    const entry = [kind, id, method, encode(args)].join(FIELD_END)
    queue(entry)
    waiting.set(id, { done, fail, part, arriving: Promise.resolve() })
    signal?.addEventListener('abort', () => {
      if (!waiting.delete(id)) return
      queue([FROM_PAGE.abort, id].join(FIELD_END))
      fail(signal.reason)
    })
  })
}

/** Calls that follow each other directly are sent together, even if the page ends right afterwards. */
function queue(entry: string): void {
  if (!host) throw new Error('This page runs outside the shell')
  if (outgoing.length === 0) queueMicrotask(flush)
  else if (outgoingSize + entry.length > PACKET_LIMIT) {
    flush()
    queueMicrotask(flush)
  }
  if (entry.length <= PACKET_LIMIT) {
    outgoing.push(entry)
    outgoingSize += entry.length
    return
  }
  flush()
  for (let start = 0; start < entry.length; start += PACKET_LIMIT) {
    const last = start + PACKET_LIMIT >= entry.length
    host.send((last ? FROM_PAGE.lastPiece : FROM_PAGE.piece) + entry.slice(start, start + PACKET_LIMIT))
  }
}

function flush(): void {
  if (outgoing.length === 0) return
  const packet = outgoing.join(ENTRY_END)
  outgoing = []
  outgoingSize = 0
  host?.send(packet)
}

function receive(entry: string): void {
  const [kind, name = '', text = ''] = entry.split(FIELD_END)
  switch (kind) {
    case TO_PAGE.result:
    case TO_PAGE.bigResult:
    case TO_PAGE.failure:
      void finish(name, kind, text)
      return
    case TO_PAGE.part:
    case TO_PAGE.bigPart: {
      const open = waiting.get(name)
      if (!open) return
      open.arriving = inOrder(open.arriving, kind === TO_PAGE.bigPart ? fetchBig(text) : text, open.part)
      open.arriving.catch(() => {}) // `finish` reports the error
      return
    }
    case TO_PAGE.message:
    case TO_PAGE.bigMessage:
      receiveMessage(name, text, kind === TO_PAGE.bigMessage)
  }
}

async function finish(id: string, kind: string, text: string): Promise<void> {
  const open = waiting.get(id)
  if (!open) return
  try {
    const whole = kind === TO_PAGE.bigResult ? await fetchBig(text) : text
    await open.arriving
    if (!waiting.delete(id)) return // the caller has cancelled the call
    if (kind === TO_PAGE.failure) open.fail(decode(whole))
    else open.done(decode(whole))
  } catch (error) {
    waiting.delete(id)
    open.fail(error)
  }
}

async function inOrder(
  before: Promise<unknown>,
  text: string | Promise<string>,
  deliver?: (value: any) => void,
): Promise<void> {
  const [whole] = await Promise.all([text, before])
  deliver?.(decode(whole))
}

/** A large message has to be fetched from an address. Later messages wait for it, so that they stay in order. */
function receiveMessage(channel: string, text: string, big: boolean): void {
  if (!big && !lastMessage) {
    deliver(channel, decode(text))
    return
  }
  const fetched = big ? fetchBig(text) : text
  const arriving = inOrder(lastMessage ?? Promise.resolve(), fetched, payload => deliver(channel, payload))
    .catch(error => console.error(`A message on "${channel}" could not be delivered`, error))
    .then(() => {
      if (lastMessage === arriving) lastMessage = null
    })
  lastMessage = arriving
}

function deliver(channel: string, payload: unknown): void {
  const known = listeners.get(channel)
  if (known?.size) {
    for (const listener of [...known]) notify(listener, payload)
  } else if (isStarting) {
    const missed = early.get(channel)
    if (missed) missed.push(payload)
    else early.set(channel, [payload])
  }
}

/** An error in one listener must not stop the next message. */
function notify(listener: (payload: any) => void, payload: unknown): void {
  try {
    listener(payload)
  } catch (error) {
    reportError(error)
  }
}

async function fetchBig(address: string): Promise<string> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`A large answer is no longer available (${answer.status})`)
  return answer.text()
}
