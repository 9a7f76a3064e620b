import { open } from 'node:fs/promises'
import { fileChanged, local } from './transfer-errors.ts'
import type { FilePort, FilePortSource, LocalFile, PortFile } from './types.ts'

/** Small reads and writes cost more than the bytes in them. */
const PIECE = 256 * 1024
const WRITE_BYTES = 1024 * 1024
/** On a slow line the bytes must not wait for a full buffer: what is not written counts as not received. */
const LONGEST_WAIT_MS = 100
const LARGEST_TIME_GAP_MS = 1

export async function openFilePort(source: FilePortSource | undefined): Promise<FilePort> {
  if (source) return (await import(source.module)).openFilePort(source.data)
  return { open: (path, flags) => open(path, flags) }
}

/** Opens, works and closes, whatever happens in between. */
export async function withFile<T>(
  port: FilePort,
  path: string,
  flags: string,
  work: (file: PortFile) => Promise<T>,
): Promise<T> {
  const file = await local('open', port.open(path, flags))
  let result: T
  try {
    result = await work(file)
  } catch (error) {
    await file.close().catch(() => {})
    throw error
  }
  // Some file systems tell only now that the disk is full.
  await local('close', file.close())
  return result
}

export async function checkUnchanged(file: PortFile, known: LocalFile): Promise<void> {
  const now = await local('stat', file.stat({ bigint: true }))
  checkSame({ size: Number(now.size), mtimeMs: Number(now.mtimeNs) / 1e6 }, known)
}

export function checkSame(now: { size: number; mtimeMs: number }, known: LocalFile): void {
  if (now.size === known.size && Math.abs(now.mtimeMs - known.mtimeMs) <= LARGEST_TIME_GAP_MS) return
  throw fileChanged(known.path, `size ${known.size} > ${now.size}, mtime ${known.mtimeMs} > ${now.mtimeMs}`)
}

/** Fills the buffer up to `length`. A file that ends earlier has changed. */
export async function readFully(
  file: PortFile,
  buffer: Uint8Array,
  length: number,
  position: number,
  path: string,
): Promise<void> {
  for (let read = 0; read < length; ) {
    const { bytesRead } = await local('read', file.read(buffer, read, length - read, position + read))
    if (bytesRead === 0) throw fileChanged(path, `it ends at ${position + read}`)
    read += bytesRead
  }
}

/**
 * The bytes from `start` up to `end`. Reads the next piece while one is in use; each piece may be overwritten as soon
 * as the one after it is asked for.
 */
export async function* readPieces(
  file: PortFile,
  path: string,
  start: number,
  end: number,
  piece = PIECE,
): AsyncGenerator<Uint8Array> {
  const size = Math.min(piece, end - start)
  const buffers = [Buffer.allocUnsafeSlow(size), Buffer.allocUnsafeSlow(start + size < end ? size : 0)] as const
  const read = async (position: number, turn: number) => {
    const length = Math.min(size, end - position)
    await readFully(file, buffers[turn as 0 | 1], length, position, path)
    return buffers[turn as 0 | 1].subarray(0, length)
  }
  let next: Promise<Uint8Array> | undefined
  try {
    for (let position = start, turn = 0; position < end; turn = 1 - turn) {
      const bytes = await (next ?? read(position, turn))
      position += bytes.length
      next = position < end ? read(position, 1 - turn) : undefined
      next?.catch(() => {})
      yield bytes
    }
  } finally {
    // The file is closed next.
    await next?.catch(() => {})
  }
}

/** Writes what comes in from `position` on, in large pieces, the next one filling while one is on its way to disk. */
export class FileWriter {
  /** On disk. */
  written = 0
  private readonly file: PortFile
  private readonly position: number
  private buffers: [Buffer, Buffer]
  private filled = 0
  private taken = 0
  private lastWrite = performance.now()
  private writing: Promise<void> | undefined
  private failure: { error: unknown } | undefined

  constructor(file: PortFile, position: number, expected: number) {
    this.file = file
    this.position = position
    const size = Math.min(WRITE_BYTES, expected)
    this.buffers = [Buffer.allocUnsafeSlow(size), Buffer.allocUnsafeSlow(expected > size ? size : 0)]
  }

  async add(chunk: Uint8Array): Promise<void> {
    for (let from = 0; from < chunk.length; ) {
      const buffer = this.buffers[0]
      const length = Math.min(chunk.length - from, buffer.length - this.filled)
      buffer.set(length === chunk.length ? chunk : chunk.subarray(from, from + length), this.filled)
      this.filled += length
      from += length
      if (this.filled === buffer.length) await this.turn()
    }
    if (this.writing || this.filled === 0) return
    if (performance.now() - this.lastWrite > LONGEST_WAIT_MS) await this.turn()
  }

  /** All that was added is on disk. */
  async flush(): Promise<void> {
    if (this.filled > 0) await this.turn()
    await this.settle()
  }

  /** Nothing is on its way any more. */
  async settle(): Promise<void> {
    await this.writing
    if (this.failure) throw this.failure.error
  }

  private async turn(): Promise<void> {
    await this.settle()
    const [full, free] = this.buffers
    const bytes = full.subarray(0, this.filled)
    this.buffers = [free.length > 0 ? free : Buffer.allocUnsafeSlow(full.length), full]
    this.filled = 0
    this.lastWrite = performance.now()
    this.writing = this.write(bytes).then(
      () => {
        this.writing = undefined
      },
      error => {
        this.failure = { error }
      },
    )
  }

  private async write(bytes: Uint8Array): Promise<void> {
    const start = this.position + this.taken
    this.taken += bytes.length
    for (let done = 0; done < bytes.length; ) {
      const writing = this.file.write(bytes, done, bytes.length - done, start + done)
      const { bytesWritten } = await local('write', writing)
      done += bytesWritten
      this.written += bytesWritten
    }
  }
}
