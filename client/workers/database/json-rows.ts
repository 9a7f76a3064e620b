import { PLAIN_JSON, ROOM, Serialized } from '#shell/messages'

const FIRST_BYTES = 64 * 1024
const COMMA = 0x2c
// A character of a string takes three bytes at most.
const BYTES_PER_CHAR = 3

const encoder = new TextEncoder()

/** A list made of records that are JSON already, as bytes with room around it. */
export function writeJsonRows(rows: Iterable<string>): Serialized {
  let bytes = new Uint8Array(FIRST_BYTES)
  let length = 0
  const write = (text: string) => {
    const needed = length + text.length * BYTES_PER_CHAR + 1
    if (needed > bytes.length)
      bytes = new Uint8Array(bytes.buffer.transfer(Math.max(needed, bytes.length * 2)))
    length += encoder.encodeInto(text, bytes.subarray(length)).written
  }
  write(`${PLAIN_JSON}${ROOM}[`)
  const start = length
  for (const row of rows) {
    write(row)
    bytes[length++] = COMMA
  }
  if (length > start) length--
  write(`]${ROOM}`)
  return new Serialized(bytes.subarray(0, length))
}
