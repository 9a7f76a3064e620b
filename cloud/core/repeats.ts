import { hash } from 'node:crypto'
import type { Answer } from './answers.ts'
import type { CloudRequest } from './request.ts'

const KEPT_MS = 60_000
const MOST = 25_000

type Work = () => Promise<Answer | undefined>
type Answers = Map<string, { at: number; answer: Promise<Answer | undefined> }>

/**
 * A client that gets no answer sends its write again. The service carries out the write only once, and later attempts
 * get the first answer.
 */
export class RepeatedWrites {
  private answers: Answers = new Map()
  /**
   * Answers that are older than those in `answers`. They are removed all at once, since removing them one by one would
   * take longer.
   */
  private older: Answers = new Map()
  private since = 0

  async run(request: CloudRequest, work: Work): Promise<Answer | undefined> {
    const { url, method, headers } = request.raw
    if (headers['x-biz-retry'] === undefined || method !== 'POST') return work()
    const id = headers['idempotency-key'] ?? ''
    const key = `${request.session?.uid} ${url} ${id} ${hash('sha1', request.bytes, 'base64')}`
    const now = Date.now()
    const earlier = this.answers.get(key) ?? this.older.get(key)
    // Attempt 0 may arrive after attempt 1. Then only the request's id shows that the request isn't new.
    const isAgain = request.attempt > 0 || id !== ''
    if (isAgain && earlier && now - earlier.at < KEPT_MS) return earlier.answer

    this.forgetOld(now)
    const answer = work()
    this.answers.set(key, { at: now, answer })
    const result = await answer.catch(error => {
      this.forget(key)
      throw error
    })
    if (!result || result.status >= 400) this.forget(key)
    return result
  }

  clear(): void {
    this.answers.clear()
    this.older.clear()
  }

  private forget(key: string): void {
    this.answers.delete(key)
    this.older.delete(key)
  }

  private forgetOld(now: number): void {
    if (now - this.since < KEPT_MS && this.answers.size < MOST) return
    this.older = this.answers
    this.answers = new Map()
    this.since = now
  }
}
