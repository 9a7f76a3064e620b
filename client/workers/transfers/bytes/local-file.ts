import { workerData } from 'node:worker_threads'
import { closeSync, fstatSync, ftruncateSync, openSync, readSync, writeSync } from 'node:fs'
import { fileChanged, local } from './transfer-errors.ts'
import type { FilePort, FilePortSource, LocalFile, PortFile } from './types.ts'

/** Small reads and writes cost more than the bytes in them. */
const BUFFER_BYTES = Number(process.env['BUF'] ?? 512) * 1024
/** On a slow line the bytes must not wait for a full buffer: what is not written counts as not received. */
const LONGEST_WAIT_MS = 100
const LARGEST_TIME_GAP_MS = 1

const LOCK = process.env['LOCK'] === '1' ? new Int32Array((workerData as any).lock) : undefined
/** One is filled while the other is in use. */
export type BufferPair = readonly [Buffer, Buffer]

const spare: BufferPair[] = []

/**
 * Making new buffers for each block costs more memory than the rest of a thread. They are used again only after a
 * success: a broken connection may still read from them.
 */
export async function withBuffers<T>(bytes: number, work: (buffers: BufferPair) => Promise<T>): Promise<T> {
  if (bytes <= BUFFER_BYTES) return work([Buffer.allocUnsafe(bytes), Buffer.alloc(0)])
  const make = () => Buffer.allocUnsafeSlow(BUFFER_BYTES)
  const buffers: BufferPair = spare.pop() ?? [make(), make()]
  const result = await work(buffers)
  spare.push(buffers)
  return result
}

export async function openFilePort(source: FilePortSource | undefined): Promise<FilePort> {
  return source ? (await import(source.module)).openFilePort(source.data) : { open: openDirectly }
}

/**
 * A thread that has nothing else to do than to move these bytes may wait for them. Handing each piece to another thread
 * and back takes four times as long, and far longer while the processor is busy.
 */
async function openDirectly(path: string, flags: string): Promise<PortFile> {
  const fd = openSync(path, flags)
  return {
    read: async (...place) => ({ bytesRead: readSync(fd, ...place) }),
    write: async (...place) => {
      if (!LOCK) return { bytesWritten: writeSync(fd, ...place) }
      while (Atomics.compareExchange(LOCK, 0, 0, 1) !== 0) Atomics.wait(LOCK, 0, 1, 5)
      try {
        return { bytesWritten: writeSync(fd, ...place) }
      } finally {
        Atomics.store(LOCK, 0, 0)
        Atomics.notify(LOCK, 0, 1)
      }
    },
    stat: async options => fstatSync(fd, options),
    truncate: async length => ftruncateSync(fd, length),
    close: async () => closeSync(fd),
  }
}

export async function withFile<T>(
  port: FilePort,
  path: string,
  flags: string,
  work: (file: PortFile) => Promise<T>,
): Promise<T> {
  const file = await local('open', port.open(path, flags))
  return closing(file, () => work(file))
}

export async function closing<T>(file: PortFile, work: () => Promise<T>): Promise<T> {
  let result: T
  try {
    result = await work()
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

/**
 * The bytes from `start` up to `end`, the next piece being read while one is in use. Each piece may be overwritten as
 * soon as the one after it is asked for. A file that ends earlier has changed.
 */
export async function* readPieces(
  file: PortFile,
  path: string,
  start: number,
  end: number,
  buffers: BufferPair,
): AsyncGenerator<Uint8Array> {
  const read = async (position: number, buffer: Buffer) => {
    const length = Math.min(buffer.length, end - position)
    for (let done = 0; done < length; ) {
      const reading = file.read(buffer, done, length - done, position + done)
      const { bytesRead } = await local('read', reading)
      if (bytesRead === 0) throw fileChanged(path, `it ends at ${position + done}`)
      done += bytesRead
    }
    return buffer.subarray(0, length)
  }
  let next: Promise<Uint8Array> | undefined = start < end ? read(start, buffers[0]) : undefined
  try {
    for (let position = start, turn = 1; next; turn++) {
      const bytes: Uint8Array = await next
      position += bytes.length
      next = position < end ? read(position, buffers[turn % 2]!) : undefined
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
  private readonly buffers: BufferPair
  private turns = 0
  private filled = 0
  private taken = 0
  private lastWrite = performance.now()
  private writing: Promise<void> | undefined
  private failure: { error: unknown } | undefined

  constructor(file: PortFile, position: number, buffers: BufferPair) {
    this.file = file
    this.position = position
    this.buffers = buffers
  }

  async add(chunk: Uint8Array): Promise<void> {
    for (let from = 0; from < chunk.length; ) {
      const buffer = this.buffers[this.turns % 2]!
      const length = Math.min(chunk.length - from, buffer.length - this.filled)
      buffer.set(length === chunk.length ? chunk : chunk.subarray(from, from + length), this.filled)
      this.filled += length
      from += length
      if (this.filled === buffer.length) await this.writeOut()
    }
    if (this.filled === 0 || this.writing) return
    if (performance.now() - this.lastWrite > LONGEST_WAIT_MS) await this.writeOut()
  }

  /** All that was added is on disk. */
  async flush(): Promise<void> {
    if (this.filled > 0) await this.writeOut()
    await this.settle()
  }

  /** Nothing is on its way any more. */
  async settle(): Promise<void> {
    await this.writing
    if (this.failure) throw this.failure.error
  }

  private async writeOut(): Promise<void> {
    await this.settle()
    const bytes = this.buffers[this.turns % 2]!.subarray(0, this.filled)
    this.turns++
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
    // Without a second buffer there is nothing to fill meanwhile.
    if (this.buffers[1].length === 0) {
      this.turns = 0
      await this.settle()
    }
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
