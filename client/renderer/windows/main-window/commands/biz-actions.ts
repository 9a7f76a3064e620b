import type { OpenDialogRequest } from '#shared/bridge-records.ts'
import { sleep } from '#shared/sleep.ts'
import type { DownloadInfo } from '#shared/transfers/commands.ts'
import { checkUploadPosition } from '#shared/transfers/upload-position.ts'
import { uploadPositionOf } from '#shared/user-preference.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { safeFiles } from '../../../foundation/files.ts'
import { isFolderForDownloads, pickPaths } from '../../../foundation/local-pick.ts'
import { toast } from '../../../foundation/toast.ts'
import { dispatch, store } from '../../../store/index.ts'

export interface UploadTarget {
  /** The drive's folder; "0" is the top one. */
  readonly pFid: string
  /** The folder that the user has set for uploads takes the place of `pFid`, as long as it exists. */
  readonly isDefault?: boolean | undefined
  readonly source?: string | undefined
}

interface PickUploads extends UploadTarget {
  readonly folderConfig?: OpenDialogRequest | undefined
}

interface DirectUpload extends UploadTarget {
  readonly filePaths: readonly string[]
}

interface PickDownload {
  readonly infos: readonly DownloadInfo[]
  /** Asks nobody. */
  readonly downloadPath?: string | undefined
  readonly folderConfig?: OpenDialogRequest | undefined
}

/** A disk may take that long to wake up. */
const PATIENCE_MS = 10_000

async function targetOf({ pFid, isDefault }: UploadTarget): Promise<string> {
  const { preference, user } = store.getState()
  const { enable, where } = uploadPositionOf(preference, user.uid)
  const last = where.at(-1)
  return enable && isDefault && last && (await checkUploadPosition(where)) ? last.fid : pFid
}

/** Uploads whose folder is still being looked up. Who sees nothing happen gives the same files once more. */
const starting = new Set<string>()

async function upload(paths: readonly string[], target: UploadTarget): Promise<void> {
  const { source, pFid } = target
  const wish = [pFid, ...paths].join('\0')
  if (starting.has(wish)) return
  starting.add(wish)
  try {
    const dirFid = await targetOf(target)
    await dispatch.uploadTask.create({ dirFid, paths, ...(source && { source }) })
  } catch (error: any) {
    console.error('[upload]', error)
    toast.error(error?.tips || '上传失败，请稍后重试')
  } finally {
    starting.delete(wish)
  }
}

/** Where downloads go without a question: a folder that is gone, locked or silent is no such place. */
async function rememberedFolder(): Promise<string> {
  const { enable, where } = (await bridge.invoke('user.getUserPreference')).downloadPosition
  if (!enable) return ''
  const isUsable = async () =>
    (await isFolderForDownloads(where)) && (await safeFiles.probeWritable(where))[1]
  // A network share whose server hangs would keep him waiting for hours, without a word.
  return (await Promise.race([isUsable(), sleep(PATIENCE_MS)])) ? where : ''
}

/** Without a question where the user has set a folder for all downloads. Nothing when he thinks better of it. */
export async function whereToSave({
  downloadPath,
  folderConfig,
}: Omit<PickDownload, 'infos'> = {}): Promise<string | undefined> {
  const known = downloadPath || (await rememberedFolder())
  if (known) return known
  const { enable, where } = store.getState().preference.downloadPosition
  const defaultPath = enable && where && { defaultPath: where }
  const [folder] = await pickPaths(
    folderConfig ?? { properties: ['openDirectory'], buttonLabel: '保存', ...defaultPath },
  )
  return folder
}

/** What the window does by name, for its own screens and for other windows. Of what fails, the user is told. */
export const bizActions = {
  async bizUpload({ folderConfig, ...target }: PickUploads): Promise<void> {
    const paths = await pickPaths(
      folderConfig ?? { properties: ['openFile', 'openDirectory', 'multiSelections', 'showHiddenFiles'] },
    )
    if (paths.length > 0) await upload(paths, target)
  },

  async bizUploadDirect({ filePaths, ...target }: DirectUpload): Promise<void> {
    await upload(filePaths, target)
  },

  /** Answers the folder that it goes to. */
  async bizDownload({ infos, ...where }: PickDownload): Promise<string | undefined> {
    const savePath = await whereToSave(where)
    if (savePath) await dispatch.downloadTask.createDownTask({ infos, savePath })
    return savePath
  },
}
