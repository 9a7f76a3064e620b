import { workerData } from 'node:worker_threads'
import { createMD5, createSHA1, type IHasher } from 'hash-wasm'
import { openFilePort, readPieces, withBuffer, withFile } from './local-file.ts'
import type { HashOrders } from './orders.ts'
import { serveOrders } from './serve-orders.ts'
import type { FilePortSource } from './types.ts'

export interface HashThreadData {
  readonly algorithm: 'sha1' | 'md5'
  readonly filePort: FilePortSource | undefined
}

const { algorithm, filePort }: HashThreadData = workerData
const port = await openFilePort(filePort)
const make = algorithm === 'sha1' ? createSHA1 : createMD5
/** How the library keeps a state: where the words stand, and the length so far. */
const WORDS_AT = algorithm === 'sha1' ? 4 : 12
const WORDS_END = algorithm === 'sha1' ? 24 : 28

serveOrders<HashOrders>({
  async hash({ path, partSize, from, state, end, fileSize }, { signal, tell }) {
    const hasher = (await make()).init()
    if (from > 0) hasher.load(withState(hasher, state, from))
    return withFile(port, path, 'r', file =>
      withBuffer(end - from, async buffer => {
        let offset = from
        for await (const piece of readPieces(file, path, from, end, buffer)) {
          signal.throwIfAborted()
          for (let start = 0; start < piece.length; ) {
            const length = Math.min(piece.length - start, partSize - (offset % partSize))
            hasher.update(piece.subarray(start, start + length))
            start += length
            offset += length
            if (offset % partSize === 0 && offset < fileSize) tell({ offset, state: stateOf(hasher) })
          }
        }
        return end < fileSize ? stateOf(hasher) : hasher.digest()
      }),
    )
  },
})

function stateOf(hasher: IHasher): string {
  return Buffer.from(hasher.save()).toString('hex', WORDS_AT, WORDS_END)
}

/** Between two blocks, words and length are all that there is. */
function withState(hasher: IHasher, state: string, length: number): Uint8Array {
  const saved = Buffer.from(hasher.save())
  saved.write(state, WORDS_AT, 'hex')
  if (algorithm === 'sha1') saved.writeBigUInt64LE(BigInt(length) * 8n, 24)
  else {
    saved.writeUInt32LE(length % 2 ** 29, 4)
    saved.writeUInt32LE(Math.floor(length / 2 ** 29), 8)
  }
  return saved
}
