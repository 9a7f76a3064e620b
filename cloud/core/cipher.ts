import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomUUID } from 'node:crypto'

/**
 * The cipher that client and service share. The same text always gives the same cipher text, so the service can
 * remember device ids instead of decrypting them again.
 */
export class Cipher {
  private readonly textKey: Buffer
  private readonly nonceKey: Buffer

  constructor(cipherKey: Buffer) {
    this.textKey = derive(cipherKey, 'text')
    this.nonceKey = derive(cipherKey, 'nonce')
  }

  encrypt(plain: string): string {
    const nonce = createHmac('sha256', this.nonceKey).update(plain).digest().subarray(0, 12)
    const cipher = createCipheriv('aes-256-gcm', this.textKey, nonce)
    return Buffer.concat([nonce, cipher.update(plain, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString(
      'base64',
    )
  }

  /** Undefined for a text that was not made with this key. */
  decrypt(text: string): string | undefined {
    const bytes = Buffer.from(text, 'base64')
    if (bytes.length < 28) return undefined
    try {
      const decipher = createDecipheriv('aes-256-gcm', this.textKey, bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(-16))
      return decipher.update(bytes.subarray(12, -16), undefined, 'utf8') + decipher.final('utf8')
    } catch {
      return undefined
    }
  }
}

function derive(key: Buffer, purpose: string): Buffer {
  return Buffer.from(hkdfSync('sha256', key, '', purpose, 32))
}

/** Returns 32 hexadecimal digits. They begin with the time, so an index of such ids grows only at its end. */
export function newId(): string {
  return Date.now().toString(16).padStart(11, '0') + randomUUID().replaceAll('-', '').slice(11)
}
