import { createHash, type Hash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { HttpClient } from '#shell/host'

export interface PackageFile {
  readonly url: string
  readonly size: number
  /** Lower-case hexadecimal. */
  readonly sha512: string
}

const TRIES = 5
const PAUSE_MS = 2000
/** A line that says nothing for so long is dead. */
const SILENCE_MS = 60_000
/** No package of ours comes near it. */
const LARGEST = 2 * 1024 ** 3

/**
 * Brings a package to disk, going on where an earlier attempt was cut, and resolves once its bytes are the expected ones.
 * What is damaged is removed.
 */
export async function fetchPackage(
  http: Pick<HttpClient, 'stream'>,
  file: PackageFile,
  path: string,
  tell: (received: number) => void,
): Promise<void> {
  if (!(file.size > 0 && file.size <= LARGEST)) throw new Error(`A package has no ${file.size} bytes`)
  let at = await sizeOf(path)
  if (at > file.size) {
    await rm(path)
    at = 0
  }
  let hash = await hashOf(path)
  for (let tries = 1; at < file.size; tries++) {
    try {
      at = await goOn(http, file, path, at, (received, chunk) => {
        tries = 1
        hash.update(chunk)
        tell(received)
      })
    } catch (error: any) {
      // Half a package would only take the room that is missing.
      if (error?.code === 'ENOSPC') await rm(path, { force: true })
      if (tries >= TRIES || error?.code === 'ENOSPC' || error instanceof RefusedError) throw error
      await wait(PAUSE_MS)
      at = await sizeOf(path)
      hash = await hashOf(path)
    }
  }
  if (hash.digest('hex') !== file.sha512.toLowerCase()) {
    await rm(path)
    throw new Error('The package has another digest than announced')
  }
}

class RefusedError extends Error {}

async function goOn(
  http: Pick<HttpClient, 'stream'>,
  { url, size }: PackageFile,
  path: string,
  start: number,
  tell: (received: number, chunk: Uint8Array) => void,
): Promise<number> {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(new Error('The line is silent')), SILENCE_MS)
  const handle = await open(path, 'a', 0o600)
  try {
    const headers = { range: `bytes=${start}-${size - 1}` }
    const answer = await http.stream({ url, headers, cookies: false, signal: silence.signal })
    const range = answer.headers['content-range']
    if (answer.status !== 206 || range !== `bytes ${start}-${size - 1}/${size}`) {
      answer.cancel()
      throw new RefusedError(`The package is not given: ${answer.status} ${range ?? ''}`)
    }
    let at = start
    for await (const chunk of answer.stream) {
      timer.refresh()
      if (at + chunk.length > size) throw new RefusedError('The package is longer than announced')
      await handle.writeFile(chunk)
      at += chunk.length
      tell(at, chunk)
    }
    if (at < size) throw new Error('The package was cut')
    return at
  } finally {
    clearTimeout(timer)
    await handle.close()
  }
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => undefined)
  return found?.size ?? 0
}

async function hashOf(path: string): Promise<Hash> {
  const hash = createHash('sha512')
  if ((await sizeOf(path)) > 0) {
    for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(chunk)
  }
  return hash
}
