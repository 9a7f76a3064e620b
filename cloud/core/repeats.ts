import { hash } from 'node:crypto'
import type { Answer } from './answers.ts'
import type { CloudRequest } from './request.ts'

const KEPT_MS = 60_000
const MOST = 50_000

type Work = () => Promise<Answer | undefined>

/**
 * A client that got no answer sends its write again and counts the attempts. Whatever was done for an earlier attempt
 * is not done twice: the repetition gets the first one's answer, also while that is still on its way.
 */
export class RepeatedWrites {
  private readonly answers = new Map<string, { at: number; answer: Promise<Answer | undefined> }>()

  async run(request: CloudRequest, work: Work): Promise<Answer | undefined> {
    const { url, method, headers } = request.raw
    if (headers['x-biz-retry'] === undefined || method !== 'POST') return work()
    const key = `${request.session?.uid} ${url} ${hash('sha1', request.bytes, 'base64')}`
    const now = Date.now()
    const earlier = this.answers.get(key)
    if (request.attempt > 0 && earlier && now - earlier.at < KEPT_MS) return earlier.answer

    const answer = work()
    this.answers.delete(key)
    this.answers.set(key, { at: now, answer })
    this.forgetOld(now)
    const result = await answer.catch(error => {
      this.answers.delete(key)
      throw error
    })
    if (!result || result.status >= 400) this.answers.delete(key)
    return result
  }

  clear(): void {
    this.answers.clear()
  }

  private forgetOld(now: number): void {
    for (const [key, { at }] of this.answers) {
      if (now - at < KEPT_MS && this.answers.size <= MOST) return
      this.answers.delete(key)
    }
  }
}
