import { createHmac, timingSafeEqual } from 'node:crypto'
import { Refusal } from '../core/answers.ts'

const LARGEST_SKEW_MS = 15 * 60_000

export const BUCKET = 'drive'
/** The id of the signing key. Senders pass it with each form. */
const KEY_ID = 'vemlo-drive'

export const accessDenied = (why: string) => new Refusal('AccessDenied', why, { status: 403 })
export const callbackFailed = (why: string) => new Refusal('CallbackFailed', why)

/** The permission to upload one file as form data. The file must have this size and these hashes. */
interface FormPolicy {
  key: string
  size: number
  sha1: string
  md5: string
  /** In ms since 1970. */
  expires: number
}

/** Signs requests to the storage, and checks the signatures when the requests arrive. */
export class Signatures {
  private readonly key: Buffer
  private readonly now: () => number

  constructor(key: Buffer, now: () => number) {
    this.key = key
    this.now = now
  }

  sign(text: string): string {
    return createHmac('sha256', this.key).update(text).digest('base64')
  }

  matches(text: string, signature: string): boolean {
    const [right, given] = [Buffer.from(this.sign(text)), Buffer.from(signature)]
    return right.length === given.length && timingSafeEqual(right, given)
  }

  /**
   * Signs the id of an upload task. The client sends the result to the storage with the file, so that the storage knows
   * to which task the file belongs.
   */
  callback(task_id: string): { task_id: string; sign: string } {
    return { task_id, sign: this.sign(`callback ${task_id}`) }
  }

  /**
   * Clients send the id of the upload task with each file. This method returns the id, and refuses an id that the drive
   * hasn't signed.
   */
  readCallback(text: string): string {
    const { task_id, sign } = parseCallback(text)
    if (!this.matches(`callback ${task_id}`, sign)) throw callbackFailed('it is not signed')
    return task_id
  }

  /** Refuses a request if its "authorization" was made for another request, or too long ago. */
  checkRequest(
    method: string,
    bucket: string,
    url: string,
    headers: Record<string, string | string[] | undefined>,
  ): void {
    const text = textToSign(method, bucket, url, headers)
    // Other bucket names must be refused. Otherwise, object "c" in bucket "a/b" would have the same signature as object
    // "b/c" in bucket "a".
    if (bucket !== BUCKET || !this.matches(text, String(headers['authorization']))) {
      throw accessDenied('the signature does not match')
    }
    const date = Date.parse(String(headers['x-qbs-date']))
    if (!(Math.abs(date - this.now()) <= LARGEST_SKEW_MS)) {
      throw new Refusal('RequestTimeTooSkewed', 'the clocks differ', { status: 403 })
    }
  }

  policy(policy: FormPolicy): { policy: string; key_id: string; auth_key: string } {
    const text = Buffer.from(JSON.stringify(policy)).toString('base64')
    return { policy: text, key_id: KEY_ID, auth_key: this.sign(policyToSign(text)) }
  }

  readPolicy(text: string, keyId: string, signature: string): FormPolicy {
    if (keyId !== KEY_ID || !this.matches(policyToSign(text), signature))
      throw accessDenied('the signature does not match')
    const policy: FormPolicy = JSON.parse(Buffer.from(text, 'base64').toString())
    if (policy.expires <= this.now()) throw accessDenied('the authorisation has ended')
    return policy
  }
}

/**
 * Clients can get signatures only for texts that end with the path of a file. Signed policies end with "policy", so
 * clients can't forge them.
 */
const policyToSign = (text: string) => `${text}\npolicy`

function parseCallback(text: string): { task_id: string; sign: string } {
  try {
    const { task_id, sign } = JSON.parse(Buffer.from(text, 'base64').toString())
    return { task_id: String(task_id), sign: String(sign) }
  } catch {
    throw callbackFailed('it is no record')
  }
}

function textToSign(
  method: string,
  bucket: string,
  url: string,
  headers: Record<string, string | string[] | undefined>,
): string {
  const value = (name: string) => String(headers[name] ?? '').trim()
  const named = Object.keys(headers)
    .filter(name => name.startsWith('x-qbs-'))
    .sort()
    .map(name => `${name}:${value(name)}`)
  const [path, query] = url.split('?', 2)
  const sorted = query === undefined ? '' : `?${query.split('&').sort(byKey).join('&')}`
  return [
    method,
    value('content-md5'),
    value('content-type'),
    value('x-qbs-date'),
    ...named,
    `/${bucket}${path}${sorted}`,
  ].join('\n')
}

function byKey(one: string, other: string): number {
  const [first, second] = [one.split('=', 1)[0]!, other.split('=', 1)[0]!]
  return first < second ? -1 : first > second ? 1 : 0
}
