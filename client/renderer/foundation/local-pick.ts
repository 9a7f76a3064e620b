import type { OpenDialogRequest } from '#shared/bridge-records.ts'
import { bridge } from './bridge.ts'
import { safeFiles } from './files.ts'
import { toast } from './toast.ts'

/** What the user picks on this computer: nothing when he thinks better of it, or when no dialog opens, which he is told. */
export async function pickPaths(options: OpenDialogRequest): Promise<readonly string[]> {
  const [error, answer] = await bridge.invoke('sys.showOpenDialog', options)
  if (!error && answer) return answer.canceled ? [] : answer.filePaths
  console.error('[dialogs] nothing can be picked', error)
  toast.error('文件窗口打开失败，请重试')
  return []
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
