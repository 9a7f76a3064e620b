import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { type Content, type FileRow, type Files, ROOT, ServiceFolder } from '../files/index.ts'
import { safeName } from '../files/names.ts'
import type { Resource } from './catalogue.ts'
import type { CloudTask } from './cloud-tasks.ts'
import { type FoundFile, openLink } from './fetching.ts'

/** Why a save has failed, as clients show it. */
export const TaskError = { unreadable: 1001, notFound: 1002, tooLate: 1003, noSpace: 1004 } as const

/** The result of saving a link: the new file or folder in the drive, and the number of files that were saved. */
export interface Saved {
  top: FileRow
  completed: number
}

/** Puts the files of a magnet link or a torrent into the drive. */
export function placeResource(
  { tree, recent }: Files,
  task: Pick<CloudTask, 'uid' | 'pdir_fid' | 'chosen' | 'task_title'>,
  resource: Resource,
): Saved {
  const { uid, chosen, task_title } = task
  const wanted = chosen.split(',').map(number => resource.files[Number(number)]!)
  const there = wanted.filter(file => file.content)
  if (there.length === 0) throw new Refusal(TaskError.notFound, '资源不存在')
  const pdir = target(tree, task, ServiceFolder.torrents)
  const folder =
    wanted.length === 1
      ? undefined
      : tree.createFolder(uid, pdir, safeName(task_title), { clash: 'suffix', file_source: 'SAVE_TO' })
  const rows = there.map(({ path, content }) => {
    const steps = path.split('/').map(safeName)
    const name = steps.pop()!
    return tree.addFile(uid, {
      pdir_fid: folder ? tree.ensureFolder(uid, folder.fid, steps.join('/')) : pdir,
      file_name: name,
      content: content!(),
      file_source: 'SAVE_TO',
    })
  })
  const top = folder ? tree.need(uid, folder.fid) : rows[0]!
  recent.add(uid, 'OFFLINE_DOWNLOAD', [top.fid])
  return { top, completed: there.length }
}

/** Adds a file to the user's drive after the service has downloaded it from a web address. */
export function placeFile(
  { tree, recent }: Files,
  task: CloudTask,
  content: Content,
  format_type: string,
): Saved {
  const top = tree.addFile(task.uid, {
    pdir_fid: target(tree, task, ServiceFolder.links),
    file_name: safeName(task.task_title),
    content,
    file_source: 'SAVE_TO',
    format_type,
  })
  recent.add(task.uid, 'SAVE_TO', [top.fid])
  return { top, completed: 1 }
}

/**
 * Downloads the file of a web link. If the file was already requested, `found` is the web server's answer. `onProgress`
 * gets at most 990 of 1000, since the file isn't in the drive yet.
 */
export async function fetchFile(
  cloud: Cloud,
  { contents }: Files,
  { uid, link, referer }: CloudTask,
  {
    signal,
    found,
    onProgress,
  }: { signal: AbortSignal; found?: FoundFile | undefined; onProgress(part: number): void },
) {
  const { body, size, type } = found ?? (await openLink(cloud, link, { referer, signal }))
  signal.addEventListener('abort', () => body.destroy())
  const largest = cloud.users.largestFile(cloud.users.find(uid)!)
  const arrived = contents.collect(body, length => {
    if (size) onProgress(Math.min(990, Math.floor((length / size) * 1000)))
    // A web server may send bytes without end. They must not fill the disk.
    else if (length > largest) throw new Refusal(32003, '文件过大')
  })
  const { draft, fingerprint } = await arrived.catch(error => {
    throw error.code === 'ECONNRESET' ? new Refusal(TaskError.tooLate, '下载中断') : error
  })
  return { draft, fingerprint, type }
}

/**
 * Returns the id of the folder that the user has chosen. If this folder no longer exists, the parameter `otherwise`
 * gives the name of another one.
 */
function target(
  tree: Files['tree'],
  { uid, pdir_fid }: Pick<CloudTask, 'uid' | 'pdir_fid'>,
  otherwise: string,
): string {
  const isThere = pdir_fid === ROOT || tree.hasFolder(uid, pdir_fid)
  return isThere ? pdir_fid : tree.ensureFolder(uid, ROOT, otherwise)
}
