import { write, writev } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'

/** Small writes cost more than the bytes in them. */
const WRITE_BYTES = 1024 * 1024
/** So much may wait for the disk before the sender has to. */
const MOST_WAITING = 4 * WRITE_BYTES

/** Where the bytes of a body belong. */
export interface BodyPlace {
  path: string
  position: number
  size: number
}

/** A body that nobody has read yet, here or in another thread. */
export interface BodySource {
  /** Resolves with the length that has come; rejects with `CutOff` or `TooLong`. */
  write(place: BodyPlace, signal: AbortSignal): Promise<number>
  /** Whether it is the same as what the file holds already. */
  compare(place: BodyPlace): Promise<boolean>
}

interface Body {
  stream: Readable
  raw: IncomingMessage
}

/** The body of a request that this thread has at hand. */
export function bodyOf(body: Body): BodySource {
  return {
    write: (place, signal) => writeBody(body, place, signal),
    compare: place => compareBody(body, place),
  }
}

export async function writeBody(body: Body, place: BodyPlace, signal: AbortSignal): Promise<number> {
  const file = await open(place.path, 'r+')
  try {
    return await writeStream(body, file.fd, place, signal)
  } finally {
    await file.close()
  }
}

export async function compareBody({ stream, raw }: Body, place: BodyPlace): Promise<boolean> {
  const file = await open(place.path)
  try {
    return await isSame(stream, file, place)
  } catch (error) {
    throw raw.destroyed && !raw.complete ? new CutOff() : error
  } finally {
    await file.close()
  }
}

export class TooLong extends Error {
  override name = 'TooLong'
}

export class CutOff extends Error {
  override name = 'CutOff'
}

function writeStream(
  { stream, raw }: Body,
  file: number,
  { position, size: most }: BodyPlace,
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
    if (signal.aborted || (raw.destroyed && !raw.complete)) stop(new CutOff())
  })
}

async function isSame(stream: Readable, file: FileHandle, { position, size }: BodyPlace): Promise<boolean> {
  let length = 0
  let same = true
  for await (const chunk of stream) {
    if (same) {
      const stored = Buffer.allocUnsafe(chunk.length)
      await file.read(stored, 0, chunk.length, position + length)
      same = chunk.equals(stored)
    }
    length += chunk.length
  }
  return same && length === size
}
