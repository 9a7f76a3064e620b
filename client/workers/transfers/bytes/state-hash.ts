import { hash } from 'node:crypto'

export type Algorithm = 'sha1' | 'md5'

/** A hash whose computation can be interrupted after each 64 bytes, stored, and continued later. */
interface StateHash {
  update(bytes: Uint8Array): void
  /** The intermediate result of the hash, as hexadecimal digits. The computation can continue from it later. */
  state(): string
  digest(): string
}

type OpenStateHash = (from: number, state: string) => StateHash

/**
 * Continues a hash that was interrupted after the first `from` bytes of a file. `state` is the intermediate result at
 * that point.
 */
export async function openStateHash(algorithm: Algorithm, from: number, state: string): Promise<StateHash> {
  native[algorithm] ??= openNative(algorithm).catch(() => undefined)
  const open = (await native[algorithm]) ?? (await openPortable(algorithm))
  return open(from, state)
}

const native: { [Key in Algorithm]?: Promise<OpenStateHash | undefined> } = {}

const CONTEXTS = {
  sha1: { names: ['SHA1_Init', 'SHA1_Update', 'SHA1_Final'], words: 20 },
  md5: { names: ['MD5_Init', 'MD5_Update', 'MD5_Final'], words: 16 },
} as const
/**
 * The size of an unfinished SHA-1 in Node.js: 20 bytes for the intermediate result, 8 for the number of bits, 64 for an
 * incomplete block, and 4 for its length. MD5 needs fewer.
 */
const CONTEXT_BYTES = 20 + 8 + 64 + 4

/**
 * Opens the hash functions inside Node.js, which are three times as fast as portable ones. They are not public, and can
 * be missing or give wrong results. Then this returns undefined.
 */
export async function openNative(algorithm: Algorithm): Promise<OpenStateHash | undefined> {
  const { dlopen } = await import('node:ffi')
  const { names, words } = CONTEXTS[algorithm]
  const [init, update, final] = names
  const { functions } = dlopen(null, {
    [init]: { arguments: ['buffer'], return: 'int32' },
    [update]: { arguments: ['buffer', 'buffer', 'uint64'], return: 'int32' },
    [final]: { arguments: ['buffer', 'buffer'], return: 'int32' },
  }) as unknown as { functions: Record<string, (...args: (Uint8Array | bigint)[]) => number> }

  const open: OpenStateHash = (from, state) => {
    const context = Buffer.alloc(CONTEXT_BYTES)
    functions[init]!(context)
    if (from > 0) {
      context.write(state, 0, words, 'hex')
      context.writeBigUInt64LE(BigInt(from) * 8n, words)
    }
    return {
      update: bytes => void functions[update]!(context, bytes, BigInt(bytes.length)),
      state: () => context.toString('hex', 0, words),
      digest() {
        const digest = Buffer.alloc(words)
        functions[final]!(digest, context)
        return digest.toString('hex')
      },
    }
  }
  return isSound(open, algorithm) ? open : undefined
}

export async function openPortable(algorithm: Algorithm): Promise<OpenStateHash> {
  const { createMD5, createSHA1 } = await import('hash-wasm')
  const hasher = await (algorithm === 'sha1' ? createSHA1() : createMD5())
  /** The unfinished hash lies between these two positions in the bytes that hash-wasm saves. */
  const [wordsAt, wordsEnd] = algorithm === 'sha1' ? [4, 24] : [12, 28]
  return (from, state) => {
    hasher.init()
    if (from > 0) {
      const saved = Buffer.from(hasher.save())
      saved.write(state, wordsAt, 'hex')
      if (algorithm === 'sha1') saved.writeBigUInt64LE(BigInt(from) * 8n, 24)
      else {
        saved.writeUInt32LE(from % 2 ** 29, 4)
        saved.writeUInt32LE(Math.floor(from / 2 ** 29), 8)
      }
      hasher.load(saved)
    }
    return {
      update: bytes => void hasher.update(bytes),
      state: () => Buffer.from(hasher.save()).toString('hex', wordsAt, wordsEnd),
      digest: () => hasher.digest(),
    }
  }
}

/** Checks with a known text whether this code computes the right hash, also when it continues from a stored state. */
function isSound(open: OpenStateHash, algorithm: Algorithm): boolean {
  const bytes = Buffer.from('0123456789abcdef'.repeat(13))
  const first = open(0, '')
  first.update(bytes.subarray(0, 128))
  const second = open(128, first.state())
  second.update(bytes.subarray(128))
  return second.digest() === hash(algorithm, bytes)
}
