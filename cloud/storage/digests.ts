import { Worker } from 'node:worker_threads'
import { newId } from '../core/cipher.ts'
import type { DigestAnswer, DigestOrder } from './digest-thread.ts'

/** SHA-1 and MD5 of several large files at a time, in threads of their own. */
const THREADS = 4

export class DigestThreads {
  private readonly threads: Worker[] = []
  private readonly waiting = new Map<string, (digest: string) => void>()
  private next = 0

  /** Hashes a file while it is still growing. */
  follow(path: string, algorithm: 'sha1' | 'md5'): FollowingDigest {
    const thread = this.thread(this.next++ % THREADS)
    return new FollowingDigest({ id: newId(), algorithm, path }, order => {
      thread.postMessage(order)
      const { id, end } = order
      if (end === undefined) return Promise.resolve('')
      return new Promise(done => this.waiting.set(`${id} ${end}`, done))
    })
  }

  async close(): Promise<void> {
    await Promise.all(this.threads.map(thread => thread.terminate()))
  }

  private thread(index: number): Worker {
    const known = this.threads[index]
    if (known) return known
    const thread = new Worker(new URL('./digest-thread.ts', import.meta.url))
    thread.unref()
    thread.on('message', ({ id, end, digest }: DigestAnswer) => {
      const key = `${id} ${end}`
      this.waiting.get(key)?.(digest)
      this.waiting.delete(key)
    })
    this.threads[index] = thread
    return thread
  }
}

export class FollowingDigest {
  private readonly file: DigestOrder
  private readonly send: (order: DigestOrder) => Promise<string>
  private readonly digests = new Map<number, Promise<string>>()

  constructor(file: DigestOrder, send: (order: DigestOrder) => Promise<string>) {
    this.file = file
    this.send = send
  }

  /** The digest of the file's beginning up to `end`. A new `end` must be larger than all before it. */
  upTo(end: number): Promise<string> {
    const known = this.digests.get(end)
    if (known) return known
    const digest = this.send({ ...this.file, end })
    this.digests.set(end, digest)
    return digest
  }

  end(): void {
    void this.send(this.file)
  }
}
