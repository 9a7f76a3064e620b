/** An unfinished SHA-1 between two parts of a file: five 32-bit numbers, and how many bytes were hashed. */
export interface Sha1State {
  words: readonly number[]
  bytes: number
}

/**
 * Reads a header that contains the SHA-1 state of all bytes before a part. Returns undefined if the header is not
 * valid.
 */
export function parseHashContext(header: string): Sha1State | undefined {
  try {
    const { hash_type, h0, h1, h2, h3, h4, Nl, Nh, num } = JSON.parse(
      Buffer.from(header, 'base64').toString(),
    )
    const words = [h0, h1, h2, h3, h4].map(Number)
    const bytes = (Number(Nh) * 2 ** 32 + Number(Nl)) / 8
    if (hash_type !== 'sha1' || Number(num) !== 0 || !Number.isSafeInteger(bytes) || bytes % 64 !== 0)
      return undefined
    return words.every(Number.isInteger) ? { words, bytes } : undefined
  } catch {
    return undefined
  }
}

/**
 * Returns the final SHA-1 of all bytes up to this state. The storage compares final hashes, since Node.js can't return
 * such a state.
 */
export function digestOf({ words, bytes }: Sha1State): string {
  const schedule = new Int32Array(80)
  schedule[0] = 0x80000000
  schedule[14] = Math.floor((bytes * 8) / 2 ** 32)
  schedule[15] = bytes * 8
  for (let i = 16; i < 80; i++) {
    const mixed = schedule[i - 3]! ^ schedule[i - 8]! ^ schedule[i - 14]! ^ schedule[i - 16]!
    schedule[i] = (mixed << 1) | (mixed >>> 31)
  }
  let [a, b, c, d, e] = words as [number, number, number, number, number]
  for (let i = 0; i < 80; i++) {
    const mixed =
      i < 20
        ? ((b & c) | (~b & d)) + 0x5a827999
        : i < 40
          ? (b ^ c ^ d) + 0x6ed9eba1
          : i < 60
            ? ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc
            : (b ^ c ^ d) + 0xca62c1d6
    const next = (((a << 5) | (a >>> 27)) + mixed + e + schedule[i]!) | 0
    ;[a, b, c, d, e] = [next, a, (b << 30) | (b >>> 2), c, d]
  }
  const digest = Buffer.alloc(20)
  for (const [index, word] of [a, b, c, d, e].entries())
    digest.writeInt32BE((words[index]! + word) | 0, index * 4)
  return digest.toString('hex')
}
