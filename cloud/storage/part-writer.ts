import { read, write, writev } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'

/** Small writes cost more than the bytes in them. */
const WRITE_BYTES = 1024 * 1024
/** So much may wait for the disk before the sender has to. */
const MOST_WAITING = 4 * WRITE_BYTES

const readAt = promisify(read)

export interface Body {
  stream: Readable
  raw: IncomingMessage
}

/** Writes a body into a file from `position` on. Resolves with its length; rejects when it is cut off or too long. */
export function writeBody(
  { stream, raw }: Body,
  file: number,
  position: number,
  most: number,
  signal: AbortSignal,
): Promise<number> {
  return new Promise((done, fail) => {
    let chunks: Buffer[] = []
    let waiting = 0
    let length = 0
    let written = 0
    let writing = false
    let ended = false
    let failure: Error | undefined

    const flush = () => {
      if (writing) return
      if (failure) return fail(failure)
      if (waiting === 0) return ended ? done(length) : undefined
      const batch = chunks
      const size = waiting
      chunks = []
      waiting = 0
      writing = true
      const next = (error: Error | null, bytes: number) => {
        writing = false
        if (error) failure ??= error
        else if (bytes < size) failure ??= new Error('the disk took only a part')
        written += bytes
        stream.resume()
        if (ended || failure || waiting >= WRITE_BYTES) flush()
      }
      if (batch.length === 1) write(file, batch[0]!, 0, size, position + written, next)
      else writev(file, batch, position + written, next)
    }
    const stop = (error: Error) => {
      if (ended) return
      ended = true
      failure = error
      stream.off('data', take)
      stream.resume()
      flush()
    }
    const take = (chunk: Buffer) => {
      length += chunk.length
      if (length > most) return stop(new TooLong())
      chunks.push(chunk)
      waiting += chunk.length
      if (waiting < WRITE_BYTES) return
      if (waiting >= MOST_WAITING) stream.pause()
      flush()
    }
    stream.on('data', take)
    stream.on('end', () => {
      if (ended) return
      ended = true
      flush()
    })
    stream.on('error', stop)
    raw.on('close', () => raw.complete || stop(new CutOff()))
    signal.addEventListener('abort', () => stop(new CutOff()))
    if (signal.aborted) stop(new CutOff())
  })
}

/** Whether a body is the same as what the file holds from `position` on. */
export async function sameBody(
  { stream }: Body,
  file: number,
  position: number,
  size: number,
): Promise<boolean> {
  let length = 0
  let same = true
  for await (const chunk of stream) {
    if (same) {
      const { buffer } = await readAt(
        file,
        Buffer.allocUnsafe(chunk.length),
        0,
        chunk.length,
        position + length,
      )
      same = length + chunk.length <= size && chunk.equals(buffer)
    }
    length += chunk.length
  }
  return same && length === size
}

export class TooLong extends Error {}
export class CutOff extends Error {}
