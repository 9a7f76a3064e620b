import { createPrivateKey, createPublicKey, type KeyObject, sign } from 'node:crypto'

/** The beginning of an Ed25519 key in PKCS #8 form. The 32 bytes of the key follow it. */
const PKCS8_HEAD = Buffer.from('302e020100300506032b657004220420', 'hex')

/**
 * Signs the packages that clients install. Clients check them with the public half of the key, which they get with
 * their settings.
 */
export class ReleaseKey {
  /** The public half in the SPKI format, as base64. */
  readonly publicKey: string
  private readonly privateKey: KeyObject

  constructor(seed: Buffer) {
    this.privateKey = createPrivateKey({
      key: Buffer.concat([PKCS8_HEAD, seed]),
      format: 'der',
      type: 'pkcs8',
    })
    this.publicKey = createPublicKey(this.privateKey)
      .export({ format: 'der', type: 'spki' })
      .toString('base64')
  }

  sign(version: string, sha512: string): string {
    return sign(null, Buffer.from(`${version}\n${sha512}`), this.privateKey).toString('base64')
  }
}
