import { Refusal } from '../core/answers.ts'
import { textField } from '../core/fields.ts'
import type { Files } from '../files/index.ts'
import type { Catalogue, Resource } from './catalogue.ts'
import { readLink } from './links.ts'
import { readTorrent } from './torrent.ts'

const LARGEST_TORRENT_FILE = 32 * 1024 * 1024

/** What the user wants to save: the content of a link, or of a torrent file that is already in the drive. */
export interface Wish {
  url?: string
  fid?: string
}

export function readWish(body: Record<string, any>): Wish {
  const [url, fid] = [textField(body, 'url', ''), textField(body, 'fid', '')]
  if (!url && !fid) throw new Refusal(14007, 'a link or a torrent is needed')
  return fid ? { fid } : { url }
}

export const tokenOf = (wish: Wish): string => Buffer.from(JSON.stringify(wish)).toString('base64url')

/**
 * Reads the link or torrent file that a token stands for. Tokens aren't signed, so the caller must check the result
 * like a new link.
 */
export function readToken(token: string): Wish {
  try {
    return readWish(JSON.parse(Buffer.from(token, 'base64url').toString()))
  } catch {
    throw new Refusal(25005, 'the token is faulty')
  }
}

/**
 * Finds what the user wants to save: a file on a web server, or the content of a torrent, a magnet link or an ed2k
 * link.
 */
export async function findWished(
  { tree, contents }: Files,
  catalogue: Catalogue,
  uid: string,
  { url, fid }: Wish,
): Promise<Resource | { http: string }> {
  if (fid) {
    const row = tree.need(uid, fid)
    if (row.size > LARGEST_TORRENT_FILE) throw new Refusal(25005, 'too large for a torrent')
    const chunks = await Array.fromAsync(await contents.read(row.content))
    const { infoHash: key, name: title, files } = readTorrent(Buffer.concat(chunks as Buffer[]))
    return catalogue.find(key) ?? { key, title, files, isHeld: false, seconds: 5 }
  }
  const link = readLink(url ?? '')
  if (link.kind === 'http') return { http: link.key }
  const known = catalogue.find(link.key)
  if (!known) throw new Refusal(25005, 'nobody has this resource')
  return known
}
