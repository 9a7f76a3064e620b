import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, textField } from '../core/fields.ts'
import type { Files } from '../files/index.ts'
import { checkPaths, numberedName, takeFreeName } from '../files/names.ts'

const KIND = 'download_list'

/** Lists all files below a folder, for clients that download it whole. */
export function registerFolderListing(cloud: Cloud, { tree }: Files): void {
  cloud.drive('POST /1/clouddrive/download/list', ({ uid, body }) => {
    const folders = listField(body, 'include_fids')
    for (const fid of folders) tree.need(uid, fid)
    return cloud.tasks.start(uid, KIND, () => ({
      folders,
      // This field shows that the folders contain files. Clients only check whether it exists, and ignore its text.
      ...(folders.some(fid => holdsFile(uid, fid)) && { download_url: 'download/list/export' }),
    }))
  })

  cloud.drive('GET /1/clouddrive/download/list', ({ uid, query }) => {
    const { data, metadata } = cloud.tasks.read(uid, textField(query, 'task_id'))
    const { folders, ...shown } = data as { folders?: string[] }
    return { data: shown, metadata }
  })

  cloud.drive('GET /1/clouddrive/download/list/export', ({ uid, query }) => {
    const { folders } = cloud.tasks.read(uid, textField(query, 'task_id')).data as { folders?: string[] }
    if (!folders) throw new Refusal(14004, 'the list is not ready')
    return folders.flatMap(fid => list(uid, fid)).join(';')
  })

  function holdsFile(uid: string, top: string): boolean {
    const folders = [top]
    for (const fid of folders) {
      if (tree.find(uid, fid)?.file_type === 1) return true
      for (const child of tree.children(uid, fid)) {
        if (child.file_type === 1) return true
        folders.push(child.fid)
      }
    }
    return false
  }

  function list(uid: string, top: string): string[] {
    const [entry, ...below] = tree.below(uid, top)
    if (entry!.file_type === 1) return [`${top}-1`]
    const records: string[] = []
    const paths = new Map([[top, plain(entry!.file_name)]])
    for (const [folder, children] of Map.groupBy(below, ({ pdir_fid }) => pdir_fid)) {
      const path = paths.get(folder)!
      const items: string[] = []
      const taken = new Map(children.map(child => [child.file_name, 0]))
      for (const { fid, file_name, file_type } of children) {
        if (file_type === 1) items.push(`${fid}-1`)
        else paths.set(fid, `${path}/${plain(file_name, taken)}`)
      }
      if (items.length > 0) records.push(`${path}:${items}`)
    }
    checkPaths(paths.values())
    return records
  }
}

/**
 * Replaces each ";" in a folder's name by "_", since clients split the list at every ";". Adds a number if the new name
 * is taken.
 */
function plain(name: string, taken = new Map<string, number>()): string {
  if (!name.includes(';')) return name
  const clean = name.replaceAll(';', '_')
  return takeFreeName(taken, clean, number => numberedName(clean, number, true))
}
