import { aroundRows, MARKED_JSON, ROOM, Serialized } from '#shell/messages'

const CHUNK_BYTES = 1024 * 1024
// In UTF-8, a text needs at most three bytes for each unit of its `length`. This much space is reserved for each text.
const BYTES_PER_CHAR = 3

/**
 * Joins database rows that are already JSON. The result has free space at both ends (`ROOM`). The rest of a message is
 * later written there, without copying the rows.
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
