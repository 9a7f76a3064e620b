import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import { Refusal } from './answers.ts'

const LARGEST_BODY = 32 * 1024 * 1024

export function readBody({ raw, stream }: { raw: IncomingMessage; stream: Readable }): Promise<Buffer> {
  return new Promise((done, fail) => {
    const chunks: Buffer[] = []
    let length = 0
    stream.on('data', (chunk: Buffer) => {
      length += chunk.length
      if (length <= LARGEST_BODY) chunks.push(chunk)
      // The rest of the body must still be read. Otherwise the caller would never get the refusal.
      else fail(new Refusal(14007, 'the body is too large', { status: 413 }))
    })
    stream.on('end', () => done(chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks)))
    raw.on('error', fail)
  })
}
