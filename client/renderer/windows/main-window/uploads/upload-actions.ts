import { EListType } from '#shared/navigation/lists.ts'
import { isMac } from '#shared/platform.ts'
import { getHashPath, getRecentSubRequest, parseListPath } from '../../../store/lists/list-route.ts'
import { bizActions, type UploadTarget } from '../commands/biz-actions.ts'

/** The drive's folder that takes what is uploaded from a screen: the one shown, or the one set for uploads. */
export function uploadTargetOf(
  pathname: string,
): Pick<UploadTarget, 'pFid'> & { readonly isDefault: boolean } {
  const { type, fid } = parseListPath(pathname)
  const isSubList = type === EListType.RECENT_SUBTYPE
  // The address of a record or a series ends with an id too, and that is no folder's.
  const isFolder =
    type === EListType.ALL || (isSubList && getRecentSubRequest(pathname).subRequestType === 'folder')
  const pFid = (isFolder && fid) || '0'
  const isNoFolder = !isFolder || (isSubList && pFid === '0')
  return { pFid, isDefault: isNoFolder || pathname.startsWith('/list/save/') }
}

interface PickRequest {
  readonly source?: string | undefined
  readonly isFolder: boolean
}

/** The user picks files or folders of this computer. */
async function uploadFromDialog({ source, isFolder }: PickRequest): Promise<void> {
  // One dialog for both is what the system offers there.
  const isEither = isMac() && !isFolder
  const properties = ['multiSelections', 'showHiddenFiles', isFolder ? 'openDirectory' : 'openFile'] as const
  await bizActions.bizUpload({
    ...uploadTargetOf(getHashPath()),
    source,
    folderConfig: isEither ? undefined : { properties },
  })
}

export const uploadFile = (source?: string) => void uploadFromDialog({ source, isFolder: false })
export const uploadFolder = () => void uploadFromDialog({ isFolder: true })
