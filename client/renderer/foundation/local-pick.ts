import type { OpenDialogRequest } from '#shared/bridge-records.ts'
import { bridge } from './bridge.ts'
import { safeFiles } from './files.ts'
import { toast } from './toast.ts'

export interface OpenDialogAnswer {
  readonly canceled: boolean
  readonly filePaths: readonly string[]
}

/** No answer when the dialog didn't open, which the user is told. */
export async function askForPaths(
  options: OpenDialogRequest,
): Promise<readonly [error: unknown, answer?: OpenDialogAnswer]> {
  const [error, answer] = await bridge.invoke('sys.showOpenDialog', options)
  if (!error && answer) return [null, answer]
  console.error('[dialogs] nothing can be picked', error)
  toast.error('文件窗口打开失败，请重试')
  return [error ?? new Error('No answer')]
}

/** What the user picks on this computer: nothing when he thinks better of it. */
export async function pickPaths(options: OpenDialogRequest): Promise<readonly string[]> {
  const [, answer] = await askForPaths(options)
  return answer && !answer.canceled ? answer.filePaths : []
}

/** The system's own folder for downloads is as good as there: the first download makes it. */
export async function isFolderForDownloads(path: string): Promise<boolean> {
  if (!path) return false
  return (await safeFiles.pathExistsSafe(path)) || path === (await bridge.app.getPath('downloads'))
}

/** Nothing, too, when no file could be saved there; the user is told. */
export async function pickDownloadFolder(startsAt: string): Promise<string | undefined> {
  const [folder] = await pickPaths({
    ...(startsAt && { defaultPath: startsAt }),
    properties: ['openDirectory', 'createDirectory'],
  })
  if (!folder || (await safeFiles.probeWritable(folder))[1]) return folder
  toast.error('该目录没有写入权限,')
  return undefined
}
