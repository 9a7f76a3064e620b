import type { Cloud } from '../core/cloud.ts'
import type { FileRow } from './file-row.ts'
import type { TreeWriter } from './tree-writer.ts'

/** Owner and entries, receiver and folder. */
export type CopyWish = [
  fromUid: string,
  fids: readonly string[],
  toUid: string,
  toPdirFid: string,
  options?: {
    file_source?: string
    labels?: string
    leaveOut?: (row: FileRow) => boolean
  },
]

/** So many entries are copied in some milliseconds; until then everybody else waits. */
export const SLICE = 250

/** Copies step by step: at each `yield`, others may have their turn and change both drives. */
export function* copying(
  cloud: Cloud,
  tree: TreeWriter,
  [fromUid, fids, toUid, toPdirFid, options = {}]: CopyWish,
): Generator<undefined, FileRow[]> {
  const { file_source = 'SAVE_AS', labels = '', leaveOut = () => false } = options
  tree.needFolder(toUid, toPdirFid)
  const found: (Pick<FileRow, 'fid' | 'pdir_fid'> & { isTop: boolean })[] = []
  let size = 0
  const listed = fids.map(fid => tree.below(fromUid, fid))
  for (const entries of listed) {
    for (const { fid, pdir_fid } of entries) {
      const row = tree.alive(fromUid, fid)
      yield
      if (!row || (row.file_type === 1 && leaveOut(row))) continue
      found.push({ fid, pdir_fid, isTop: fid === entries[0]!.fid })
      size += row.size
    }
  }
  tree.checkRoom(toUid, size)
  const now = cloud.now()
  const copies: string[] = []
  const newFids = new Map<string, string>()
  for (const { fid, pdir_fid, isTop } of found) {
    const row = tree.alive(fromUid, fid)
    const pdir = isTop ? tree.needFolder(toUid, toPdirFid) : newFids.get(pdir_fid)
    if (!row || !pdir || !(isTop || tree.countChildren(pdir, row, 1))) continue
    // Others fill the drive in between: further copies, uploads.
    tree.checkRoom(toUid, row.size)
    const copy = tree.insert({
      ...row,
      uid: toUid,
      pdir_fid: pdir,
      file_name: tree.freeName(toUid, pdir, row.file_name, row.file_type === 0),
      file_source,
      labels: isTop ? labels : '',
      created_at: now,
      updated_at: now,
    })
    newFids.set(fid, copy.fid)
    if (isTop) {
      copies.push(copy.fid)
      tree.arrived(toUid, pdir, [copy])
    }
    yield
  }
  tree.changed(toUid)
  return copies.flatMap(fid => tree.alive(toUid, fid) ?? [])
}
