import { copyToClipboard } from '#shared/copy-to-clipboard.ts'
import { buildShareText, type ShareRecord } from '#shared/formats/shares.ts'
import { shell } from '#shell/page'
import { DEFAULT_AVATAR } from '../icons/pictures.ts'
import { toast } from './toast.ts'

export async function copyShareLink(
  share: ShareRecord | null | undefined,
  successText = '复制成功',
): Promise<void> {
  const copied = share ? await copyToClipboard(buildShareText(share), shell.clipboard) : false
  if (copied) toast.success(successText)
  else toast.error('复制分享链接失败！')
}

export interface Sharer {
  nick_name?: string
  avatar_url?: string
}

/** Changes the record it is given; who has no name or picture gets one. */
export function normalizeSharer<Author extends Sharer>(
  sharer: Author | null | undefined,
): Author & Required<Sharer> {
  const author = sharer ?? ({} as Author)
  author.nick_name ||= '你的好友'
  author.avatar_url = author.avatar_url?.replace(/^http:/i, 'https:') || DEFAULT_AVATAR
  return author as Author & Required<Sharer>
}
