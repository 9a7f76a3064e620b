import { aroundRows, MARKED_JSON, ROOM, Serialized } from '#shell/messages'

const CHUNK_BYTES = 1024 * 1024
// Used to reserve enough space: in UTF-8, a character of a string needs at most three bytes.
const BYTES_PER_CHAR = 3

/**
 * Joins rows that are JSON lists already. Before and after the rows there is space for the rest of the message, so that
 * the bytes need not be copied again.
 */
export function writeJsonRows(
  columns: readonly string[],
  rows: Iterable<readonly [json: string]>,
): Serialized {
  const [head, tail] = aroundRows(columns)
  // The result is collected in several buffers. A single buffer would be copied each time it grows.
  const full: Buffer[] = []
  let chunk = Buffer.allocUnsafe(4096)
  let length = 0
  const write = (text: string) => {
    const needed = text.length * BYTES_PER_CHAR
    if (length + needed > chunk.length) {
      full.push(chunk.subarray(0, length))
      chunk = Buffer.allocUnsafeSlow(Math.max(needed, CHUNK_BYTES))
      length = 0
    }
    length += chunk.write(text, length)
  }
  write(`${MARKED_JSON}${ROOM}${head}`)
  let separator = ''
  for (const [row] of rows) {
    write(separator + row)
    separator = ','
  }
  write(`${tail}${ROOM}`)
  return new Serialized(Buffer.concat([...full, chunk.subarray(0, length)]))
}
