import { type FileHandle, open } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'

const CHUNK = 1024 * 1024

/** The bytes of a file from `from` up to and without `to`. */
export interface FileRange {
  path: string
  from: number
  to: number
}

/** Reads the next piece while one is on its way, never more. Resolves early when the receiver goes away. */
export async function sendFile({ path, from, to }: FileRange, response: ServerResponse): Promise<void> {
  const file = await open(path)
  try {
    const size = Math.min(CHUNK, to - from)
    const buffers = [Buffer.allocUnsafeSlow(size), Buffer.allocUnsafeSlow(size)] as const
    let sent: Promise<void> = Promise.resolve()
    for (let position = from, turn = 0; position < to; turn = 1 - turn) {
      const piece = await readPiece(file, buffers[turn as 0 | 1], position, to)
      await sent
      sent = write(response, piece)
      position += piece.length
    }
    await sent
    response.end()
  } catch (error) {
    // A receiver that goes away is nothing to tell of.
    if (!response.destroyed) throw error
  } finally {
    await file.close()
  }
}

async function readPiece(file: FileHandle, buffer: Buffer, position: number, to: number): Promise<Buffer> {
  const { bytesRead } = await file.read(buffer, 0, Math.min(buffer.length, to - position), position)
  if (bytesRead === 0) throw new Error('the file is shorter than it was')
  return buffer.subarray(0, bytesRead)
}

/** Resolves when the bytes are out and the buffer is free again. */
function write(response: ServerResponse, piece: Buffer): Promise<void> {
  return new Promise((done, fail) => {
    const gone = () => fail(new Error('the receiver went away'))
    if (response.destroyed) return gone()
    response.once('close', gone)
    response.write(piece, error => {
      response.off('close', gone)
      if (error) fail(error)
      else done()
    })
  })
}
