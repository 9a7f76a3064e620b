import type { AttemptScope } from './attempt.ts'
import { wasTouched } from './local-file.ts'
import type { HashOrders } from './orders.ts'
import type { ThreadPool } from './thread-pool.ts'
import { contentChanged } from './transfer-errors.ts'
import type { FileHashes, HashCheckpoint, HashState, LocalFile } from './types.ts'

export interface HashThreads {
  readonly sha1: ThreadPool<HashOrders>
  readonly md5: ThreadPool<HashOrders>
}

interface State {
  sha1H?: string
  md5H?: string
}

/**
 * An unfinished upload is stored with at most this many hash states, since thousands would take too much space. Missing
 * states are computed again from the file.
 */
const MOST_STORED = 500

const DIGITS = { sha1H: /^[0-9a-f]{40}$/, md5H: /^[0-9a-f]{32}$/ }

/**
 * Computes the SHA-1 and the MD5 of a big file during its upload. It also keeps the state of both hashes at the start
 * of each part.
 */
export class HashCache {
  private readonly file: LocalFile
  private readonly partSize: number
  private readonly threads: HashThreads
  private readonly scope: AttemptScope
  private readonly states = new Map<number, State>()
  private readonly waiting = new Map<number, PromiseWithResolvers<string>>()
  private readonly sent = new Set<number>()
  /** The SHA-1 and the MD5 have been computed up to the start of this part. */
  private newest = 1
  /** The part at which this attempt continues to hash the file. */
  private readonly begin: number
  private hashInfo: FileHashes | undefined
  /** If the file has changed since parts of it were sent: the hashes of the earlier content. */
  private readonly former: HashCheckpoint | undefined
  private readonly otherContent = Promise.withResolvers<never>()
  private filling: Promise<unknown> = Promise.resolve()

  constructor(
    threads: HashThreads,
    scope: AttemptScope,
    file: LocalFile,
    partSize: number,
    checkpoint?: HashCheckpoint,
  ) {
    this.threads = threads
    this.scope = scope
    this.file = file
    this.partSize = partSize
    this.otherContent.promise.catch(() => {})
    if (checkpoint && wasTouched(file, checkpoint)) this.former = checkpoint
    else if (checkpoint?.fileSize === file.size && checkpoint.partSize === partSize) {
      this.hashInfo = checkpoint.hashInfo
      for (const state of checkpoint.hashMap.filter(one => this.isSound(one))) {
        const { sha1H, md5H } = state.partContext
        this.states.set(state.partNum, { sha1H, md5H })
        this.newest = Math.max(this.newest, state.partNum)
      }
    }
    this.begin = this.newest
  }

  /**
   * Returns a header with the SHA-1 state before this part, or "" for the first part. Waits until `getHashInfo` has
   * hashed the file that far.
   */
  async getHashCtx(partNumber: number): Promise<string> {
    if (partNumber <= 1) return ''
    const offset = (partNumber - 1) * this.partSize
    return toHashContext(await this.sha1Before(partNumber), offset)
  }

  /** Returns the hashes of the whole file. If they aren't known yet, the file is first read to its end. */
  async getHashInfo(): Promise<FileHashes> {
    if (this.hashInfo) return this.hashInfo
    const hashing = Promise.all([this.follow('sha1', 'sha1H'), this.follow('md5', 'md5H')])
    const [sha1, md5] = await Promise.race([hashing, this.otherContent.promise])
    if ((this.former?.hashInfo?.md5 ?? md5) !== md5) throw contentChanged(this.file.path)
    this.hashInfo = { md5, sha1 }
    return this.hashInfo
  }

  /**
   * Called when the storage has received a part. The hash state before this part is then deleted, unless the next
   * attempt continues from it.
   */
  remove(partNumber: number): void {
    this.sent.add(partNumber)
    this.forget(partNumber)
  }

  serialize(): HashCheckpoint {
    const { file, partSize, hashInfo, newest } = this
    const hashMap: HashState[] = []
    const add = (partNum: number, { sha1H, md5H }: State = {}) => {
      if (sha1H && md5H)
        hashMap.push({ partNum, partContext: { offset: (partNum - 1) * partSize, sha1H, md5H } })
    }
    for (const [partNum, state] of this.states) {
      if (hashMap.length === MOST_STORED) break
      if (partNum !== newest) add(partNum, state)
    }
    add(newest, this.states.get(newest))
    return { fileSize: file.size, partSize, ctimeMs: file.ctimeMs, hashMap, ...(hashInfo && { hashInfo }) }
  }

  private async sha1Before(partNumber: number): Promise<string> {
    const known = this.states.get(partNumber)?.sha1H
    if (known) return known
    if (this.hashInfo || partNumber <= this.begin) {
      // Compute the missing hash states one after the other, since each can start from the one before it.
      const filled = this.filling.then(() => this.fill(partNumber))
      this.filling = filled.catch(() => {})
      return filled
    }
    let waiting = this.waiting.get(partNumber)
    if (!waiting) {
      waiting = Promise.withResolvers()
      this.waiting.set(partNumber, waiting)
    }
    return waiting.promise
  }

  /** Computes the SHA-1 state at the start of a part. Continues from the nearest earlier part whose state is known. */
  private async fill(partNumber: number): Promise<string> {
    let nearest = 1
    for (const [partNum, { sha1H }] of this.states) {
      if (sha1H && partNum <= partNumber) nearest = Math.max(nearest, partNum)
    }
    const state = this.states.get(nearest)?.sha1H ?? ''
    if (nearest === partNumber) return state
    const sha1H = await this.run('sha1', nearest, state, (partNumber - 1) * this.partSize)
    this.states.set(partNumber, { ...this.states.get(partNumber), sha1H })
    return sha1H
  }

  private follow(algorithm: 'sha1' | 'md5', field: keyof State): Promise<string> {
    const state = this.states.get(this.begin)?.[field] ?? ''
    const former = new Map(
      this.former?.hashMap.map(({ partNum, partContext }) => [partNum, partContext[field]]),
    )
    return this.run(algorithm, this.begin, state, this.file.size, (partNum, state) => {
      if ((former.get(partNum) ?? state) !== state) {
        this.otherContent.reject(contentChanged(this.file.path))
      }
      const both: State = { ...this.states.get(partNum), [field]: state }
      this.states.set(partNum, both)
      if (field === 'sha1H') {
        this.waiting.get(partNum)?.resolve(state)
        this.waiting.delete(partNum)
      }
      if (!both.sha1H || !both.md5H) return
      const last = this.newest
      this.newest = partNum
      this.forget(last)
    })
  }

  private run(
    algorithm: 'sha1' | 'md5',
    partNumber: number,
    state: string,
    end: number,
    onState: (partNum: number, state: string) => void = () => {},
  ): Promise<string> {
    const { file, partSize } = this
    const from = (partNumber - 1) * partSize
    const { path, within, size: fileSize } = file
    const order = { path, within, fileSize, partSize, from, state, end }
    return this.scope.run(this.threads[algorithm], 'hash', order, {
      onEvent: ({ offset, state }) => onState(offset / partSize + 1, state),
    })
  }

  private forget(partNumber: number): void {
    const { md5H } = this.states.get(partNumber) ?? {}
    if (md5H && partNumber < this.newest && this.sent.has(partNumber)) this.states.delete(partNumber)
  }

  private isSound({ partNum, partContext: { offset, sha1H, md5H } }: HashState): boolean {
    const fits = partNum > 1 && offset === (partNum - 1) * this.partSize && offset < this.file.size
    return fits && DIGITS.sha1H.test(sha1H) && DIGITS.md5H.test(md5H)
  }
}

function toHashContext(sha1H: string, offset: number): string {
  const words = Buffer.from(sha1H, 'hex')
  const bits = BigInt(offset) * 8n
  const context: Record<string, string> = { hash_type: 'sha1' }
  for (let at = 0; at < 5; at++) context[`h${at}`] = String(words.readUInt32LE(at * 4))
  context['Nl'] = String(bits & 0xffffffffn)
  context['Nh'] = String((bits >> 32n) & 0xffffffffn)
  context['data'] = ''
  context['num'] = '0'
  return Buffer.from(JSON.stringify(context)).toString('base64')
}
