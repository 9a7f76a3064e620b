/** How values travel, for threads and others that write or read an answer themselves. */
import { encode, Serialized } from './wire.ts'

export { decode, encode, Serialized, serialize } from './wire.ts'

/** Begins a text that is plain JSON from there on. */
export const PLAIN_JSON = '='

const HOLE = '\u0000hole\u0000'

/** A value that holds another one written elsewhere: `around` gets what to put in its place. The other stays unread. */
export function serializeAround(inner: Serialized, around: (hole: unknown) => unknown): Serialized {
  const [head, tail] = encode(around(HOLE)).split(JSON.stringify(HOLE)) as [string, string]
  if (typeof inner.text === 'string') {
    const kind = inner.text.startsWith(PLAIN_JSON) ? head[0] : inner.text[0]
    return new Serialized(kind + head.slice(1) + inner.text.slice(1) + tail)
  }
  const kind = inner.text[0] === PLAIN_JSON.charCodeAt(0) ? head[0] : String.fromCharCode(inner.text[0]!)
  const encoder = new TextEncoder()
  const start = encoder.encode(kind + head.slice(1))
  const end = encoder.encode(tail)
  const whole = new Uint8Array(start.length + inner.text.length - 1 + end.length)
  whole.set(start)
  whole.set(inner.text.subarray(1), start.length)
  whole.set(end, whole.length - end.length)
  return new Serialized(whole)
}
