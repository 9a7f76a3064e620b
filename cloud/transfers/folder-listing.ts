import { setImmediate as breathe } from 'node:timers/promises'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, textField } from '../core/fields.ts'
import type { Files } from '../files/index.ts'
import { numberedName } from '../files/names.ts'

const KIND = 'download_list'
/** Other requests get their turn after so many entries. */
const AT_ONCE = 2000

/** Lists all files below a folder, for clients that download it whole. */
export function registerFolderListing(cloud: Cloud, { tree }: Files): void {
  cloud.drive('POST /1/clouddrive/download/list', ({ uid, body }) => {
    const folders = listField(body, 'include_fids')
    for (const fid of folders) tree.need(uid, fid)
    return cloud.tasks.start(uid, KIND, () => ({
      folders,
      // Any text says that there is something to download.
      ...(folders.some(fid => holdsFile(uid, fid)) && { download_url: 'download/list/export' }),
    }))
  })

  cloud.drive('GET /1/clouddrive/download/list', ({ uid, query }) => {
    const { data, metadata } = cloud.tasks.read(uid, textField(query, 'task_id'))
    const { folders, ...shown } = data as { folders?: string[] }
    return { data: shown, metadata }
  })

  cloud.drive(
    'GET /1/clouddrive/download/list/export',
    async ({ uid, query }) => {
      const { folders } = cloud.tasks.read(uid, textField(query, 'task_id')).data as { folders?: string[] }
      if (!folders) throw new Refusal(14004, 'the list is not ready')
      const records: string[] = []
      for (const fid of folders) await collect(uid, fid, records)
      return records.join(';')
    },
    { waits: true },
  )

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

  async function collect(uid: string, top: string, records: string[]): Promise<void> {
    const entry = tree.need(uid, top)
    if (entry.file_type === 1) {
      records.push(`${top}-1`)
      return
    }
    const folders = [{ fid: top, path: plain(entry.file_name) }]
    let seen = 0
    for (const { fid, path } of folders) {
      const items: string[] = []
      const children = tree.children(uid, fid)
      const taken = new Set(children.map(child => child.file_name))
      for (const child of children) {
        if (child.file_type === 1) items.push(`${child.fid}-1`)
        else folders.push({ fid: child.fid, path: `${path}/${plain(child.file_name, taken)}` })
        if (++seen % AT_ONCE === 0) await breathe()
      }
      if (items.length > 0) records.push(`${path}:${items}`)
    }
  }
}

/** Clients split the list at every ";". Without it a folder must not seem to be the one beside it. */
function plain(name: string, taken = new Set<string>()): string {
  if (!name.includes(';')) return name
  const clean = name.replaceAll(';', '_')
  let free = clean
  for (let number = 1; taken.has(free); number++) free = numberedName(clean, number, true)
  taken.add(free)
  return free
}
