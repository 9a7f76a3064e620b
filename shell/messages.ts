/**
 * Functions that turn values into the texts of messages, and back. Threads create such texts themselves, so the main
 * thread can pass them on to the pages without parsing them.
 */
import { encode, Serialized } from './wire.ts'

export { aroundRows, decode, encode, Serialized, serialize } from './wire.ts'

/** Marks a message as plain JSON. The message begins with this character, and the JSON follows after it. */
export const PLAIN_JSON = '='
/**
 * If a message begins with this character, the JSON after it contains marks. A mark is a record that stands for a value
 * that JSON can't express, such as a date.
 */
export const MARKED_JSON = '*'

/**
 * Free space at both ends of a long JSON text. `serializeAround` writes more text there. Copying 60 MB of JSON instead
 * would take 130 ms.
 */
export const ROOM = ' '.repeat(512)

const BLANK = 0x20
const HOLE = '\u0000hole\u0000'

/**
 * Serialises a value that contains `inner`, without parsing `inner`. `around` must return this value, with `hole` where
 * `inner` belongs.
 */
export function serializeAround(inner: Serialized, around: (hole: unknown) => unknown): Serialized {
  const [head, tail] = encode(around(HOLE)).split(JSON.stringify(HOLE)) as [string, string]
  const innerKind = typeof inner.text === 'string' ? inner.text[0]! : String.fromCharCode(inner.text[0]!)
  const kind = innerKind === PLAIN_JSON ? head[0]! : innerKind
  const start = kind + head.slice(1)
  if (typeof inner.text === 'string') return new Serialized(start + inner.text.slice(1) + tail)
  return new Serialized(
    wrapBytes(inner.text, new TextEncoder().encode(start), new TextEncoder().encode(tail)),
  )
}

function wrapBytes(bytes: Uint8Array, start: Uint8Array, end: Uint8Array): Uint8Array {
  let first = 1
  while (first < start.length && bytes[first] === BLANK) first++
  let last = bytes.length
  while (last > bytes.length - end.length && bytes[last - 1] === BLANK) last--
  if (first === start.length && last === bytes.length - end.length) {
    bytes.set(start)
    bytes.set(end, last)
    return bytes
  }
  const whole = new Uint8Array(start.length + bytes.length - 1 + end.length)
  whole.set(start)
  whole.set(bytes.subarray(1), start.length)
  whole.set(end, whole.length - end.length)
  return whole
}
