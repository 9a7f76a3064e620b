import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { downloadForm, readRange } from './downloads.ts'

const SIZES = [91_887_287, 95_057_721]
/** Each file repeats these bytes. Their number is odd, so that a test notices bytes in a wrong place. */
const PATTERN = Buffer.from(Array.from({ length: 65_521 }, (_, at) => (at * 31 + (at >> 8)) & 255))

/** Files that exist only to measure how fast they arrive. */
export function registerSpeedTest(cloud: Cloud): void {
  cloud.add(
    downloadForm,
    'GET /speed-test/:number',
    async ({ params, raw, response }) => {
      const size = SIZES[Number(params['number']) - 1]
      if (size === undefined) throw new Refusal('NoSuchKey', 'there is no such file', { status: 404 })
      const range = readRange(raw.headers.range, size)
      const [from, to] = range ?? [0, size]
      response.writeHead(range ? 206 : 200, {
        Server: 'CorvaneQBS',
        'Content-Type': 'application/octet-stream',
        'Content-Length': to - from,
        ...(range && { 'Content-Range': `bytes ${from}-${to - 1}/${size}` }),
      })
      await pipeline(Readable.from(pattern(from, to)), response)
    },
    { waits: true },
  )
}

function* pattern(from: number, to: number): Generator<Buffer> {
  for (let at = from; at < to; ) {
    const start = at % PATTERN.length
    const piece = PATTERN.subarray(start, start + to - at)
    yield piece
    at += piece.length
  }
}
