import { envConfig } from '#shared/env-config.ts'
import { type DriveReply, driveRequest } from '#shared/request/index.ts'
import type { DriveFile } from './drive-file.ts'
import type { PageMetadata } from './files.ts'

export const ESaveForbidden = { WARNING: 'CREATE_WARNING', FORBIDDEN: 'CREATE_FORBIDDEN' } as const

export interface ShareControl {
  readonly share_control?: { readonly create_forbidden?: string }
}

/** What the service says of the user's right to share, when it says something. */
export function pickShareControl({ metadata }: DriveReply): ShareControl {
  return metadata?.share_control ? { share_control: metadata.share_control } : {}
}

export interface MySharesRequest {
  page: number
  size: number
  orderField?: string
  orderType?: string
  needTotalNum?: number
  fetchNotifyFollow?: number
}

/** The user's own shares. */
export function getMyShareDetail({
  page,
  size,
  orderField = 'created_at',
  orderType = 'desc',
  needTotalNum = 1,
  fetchNotifyFollow = 1,
}: MySharesRequest): Promise<DriveReply<{ list: any[] }, PageMetadata>> {
  return driveRequest({
    url: `${envConfig.cloudDriveUrl}/1/clouddrive/share/mypage/detail`,
    params: {
      _page: page,
      _size: size,
      _order_field: orderField,
      _order_type: orderType,
      _fetch_total: needTotalNum,
      _fetch_notify_follow: fetchNotifyFollow,
    },
  })
}

export interface SharePageRequest {
  pwdid: string
  /** Opens the share to this visitor for a while. */
  stoken: string
  /** "0" is the share itself. */
  dirid?: string
  page?: number
  size?: number
  sort?: readonly string[]
}

/** A folder of somebody's share. */
export async function getSharePageDetail({
  pwdid,
  stoken,
  dirid = '0',
  page = 1,
  size = 50,
  sort = [],
}: SharePageRequest): Promise<{ list: DriveFile[]; metadata: PageMetadata; [field: string]: any }> {
  const atRoot = dirid === '0' ? 1 : 0
  const { data, metadata } = await driveRequest({
    url: `${envConfig.cloudDriveUrl}/1/clouddrive/share/sharepage/detail`,
    params: {
      pwd_id: pwdid,
      stoken,
      pdir_fid: dirid,
      force: 0,
      _page: page,
      _size: size,
      _fetch_banner: atRoot,
      _fetch_share: atRoot,
      _fetch_total: 1,
      _sort: sort.join(','),
    },
  })
  return { ...data, metadata }
}
