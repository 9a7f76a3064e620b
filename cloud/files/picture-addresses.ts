import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Cloud } from '../core/cloud.ts'
import type { FileRow } from './file-row.ts'
import { Category } from './kinds.ts'

const HOUR = 3_600_000
/** How long a picture keeps its address. With a new address, clients fetch the picture again. */
const SAME_MS = 6 * HOUR
/** How much longer an address remains valid after a new one has replaced it. */
const HOLDS_MS = 6 * HOUR

export type PictureFields = { thumbnail?: string; big_thumbnail?: string; preview_url?: string }

/** Part of a picture's address, so that the address changes with the file's content. */
export const versionOf = ({ content }: Pick<FileRow, 'content'>): string => content.slice(0, 8)

/** Signs the addresses of thumbnails, since the elements that show them can't send a header with the login. */
export class PictureAddresses {
  private readonly cloud: Cloud
  private readonly key: Buffer

  constructor(cloud: Cloud) {
    this.cloud = cloud
    this.key = cloud.secret('pictures')
  }

  of(row: Pick<FileRow, 'fid' | 'category' | 'content' | 'risk_type'>): PictureFields {
    const isShown = row.category === Category.image || row.category === Category.video
    if (!isShown || row.risk_type === 3) return {}
    const expires = (Math.floor(this.cloud.now() / SAME_MS) + 1) * SAME_MS + HOLDS_MS
    const version = versionOf(row)
    const query = `?v=${version}&expires=${expires}&sign=${this.sign(row.fid, version, expires)}`
    const start = `${this.cloud.addresses.drive}/thumbnails/${row.fid}`
    return {
      thumbnail: `${start}/thumbnail${query}`,
      big_thumbnail: `${start}/thumbnail${query}&size=150`,
      preview_url: `${start}/preview${query}`,
    }
  }

  isSigned(fid: string, query: Record<string, string>): boolean {
    const expires = Number(query['expires'])
    if (!(expires > this.cloud.now())) return false
    const sign = Buffer.from(query['sign'] ?? '')
    const expected = Buffer.from(this.sign(fid, query['v'] ?? '', expires))
    return sign.length === expected.length && timingSafeEqual(sign, expected)
  }

  private sign(fid: string, version: string, expires: number): string {
    return createHmac('sha256', this.key).update(`${fid} ${version} ${expires}`).digest('base64url')
  }
}
