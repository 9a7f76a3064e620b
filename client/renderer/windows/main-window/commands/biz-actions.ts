import type { OpenDialogRequest } from '#shared/bridge-records.ts'
import { sleep } from '#shared/sleep.ts'
import type { DownloadInfo } from '#shared/transfers/commands.ts'
import { checkUploadPosition } from '#shared/transfers/upload-position.ts'
import { uploadPositionOf } from '#shared/user-preference.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { safeFiles } from '../../../foundation/files.ts'
import { askForPaths, isFolderForDownloads, type OpenDialogAnswer } from '../../../foundation/local-pick.ts'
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

/** The command failed, or its answer. */
type Outcome<Value> =
  readonly [error: unknown, value: Record<string, never>] | readonly [error: null, value: Value]

/** A disk may take that long to wake up. */
const PATIENCE_MS = 10_000
const NOTHING = {}
const DONE = [null, NOTHING] as const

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

/** Without a question where the user has set a folder for all downloads. */
export async function whereToSave({
  downloadPath,
  folderConfig,
}: Omit<PickDownload, 'infos'> = {}): Promise<Outcome<OpenDialogAnswer>> {
  const known = downloadPath || (await rememberedFolder())
  if (known) return [null, { canceled: false, filePaths: [known] }]
  const { enable, where } = store.getState().preference.downloadPosition
  const defaultPath = enable && where && { defaultPath: where }
  const [error, answer] = await askForPaths(
    folderConfig ?? { properties: ['openDirectory'], buttonLabel: '保存', ...defaultPath },
  )
  if (!answer) return [error, NOTHING]
  return [null, { ...answer, filePaths: answer.canceled ? [] : answer.filePaths.slice(0, 1) }]
}

/** What the window does by name, for its own screens and for other windows. */
export const bizActions = {
  async bizUpload({ folderConfig, ...target }: PickUploads): Promise<Outcome<object>> {
    const [error, answer] = await askForPaths(
      folderConfig ?? { properties: ['openFile', 'openDirectory', 'multiSelections', 'showHiddenFiles'] },
    )
    if (!answer) return [error, NOTHING]
    if (!answer.canceled && answer.filePaths.length > 0) await upload(answer.filePaths, target)
    return DONE
  },

  async bizUploadDirect({ filePaths, ...target }: DirectUpload): Promise<Outcome<object>> {
    if (!target.pFid || !filePaths) return ['not has pFid or filepaths', NOTHING]
    await upload(filePaths, target)
    return DONE
  },

  async bizDownload({ infos, ...where }: PickDownload): Promise<Outcome<OpenDialogAnswer>> {
    const picked = await whereToSave(where)
    const [savePath] = picked[1].filePaths ?? []
    if (savePath) await dispatch.downloadTask.createDownTask({ infos, savePath })
    return picked
  },
}
