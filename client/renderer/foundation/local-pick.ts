import type { OpenDialogRequest } from '#shared/bridge-records.ts'
import { bridge } from './bridge.ts'
import { safeFiles } from './files.ts'
import { toast } from './toast.ts'

/**
 * Lets the user pick files or folders of this computer. Returns an empty list if the user cancels, or if no dialog can
 * be opened. In the second case a message says so.
 */
export async function pickPaths(options: OpenDialogRequest): Promise<readonly string[]> {
  const [error, answer] = await bridge.invoke('sys.showOpenDialog', options)
  if (!error && answer) return answer.canceled ? [] : answer.filePaths
  console.error('[dialogs] could not open the dialog for files', error)
  toast.error('文件窗口打开失败，请重试')
  return []
}

/**
 * Whether downloads can go to this folder. The folder must exist, unless it is the system's own folder for downloads:
 * the first download creates that one.
 */
export async function isFolderForDownloads(path: string): Promise<boolean> {
  if (!path) return false
  return (await safeFiles.pathExistsSafe(path)) || path === (await bridge.app.getPath('downloads'))
}

/**
 * Lets the user pick a folder for downloads. Returns undefined if the user cancels, or if no file could be saved there.
 * In the second case a message says so.
 */
export async function pickDownloadFolder(startsAt: string): Promise<string | undefined> {
  const [folder] = await pickPaths({
    ...(startsAt && { defaultPath: startsAt }),
    properties: ['openDirectory', 'createDirectory'],
  })
  if (!folder || (await safeFiles.probeWritable(folder))[1]) return folder
  toast.error('该目录没有写入权限,')
  return undefined
}
