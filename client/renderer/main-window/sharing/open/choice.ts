import type { DriveFile } from '../../../api/drive-file.ts'

/** What the user chose in a folder of a share, also on pages that are not loaded yet. */
export interface Choice {
  /** All entries but the marked ones; else these alone. */
  readonly isAll: boolean
  readonly marked: ReadonlySet<string>
}

export const ALL: Choice = { isAll: true, marked: new Set() }
export const NONE: Choice = { isAll: false, marked: new Set() }

export const isChosen = ({ isAll, marked }: Choice, fid: string) => marked.has(fid) !== isAll

export const countChosen = ({ isAll, marked }: Choice, total: number) =>
  isAll ? Math.max(0, total - marked.size) : marked.size

export function toggle({ isAll, marked }: Choice, fid: string): Choice {
  const next = new Set(marked)
  if (!next.delete(fid)) next.add(fid)
  return { isAll, marked: next }
}

/** The entries of a folder by their page. */
export type Pages = ReadonlyMap<number, readonly DriveFile[]>

/** In their order. One that moved to another page while they came counts once. */
export function filesOf(pages: Pages): DriveFile[] {
  const inOrder = [...pages].sort(([one], [other]) => one - other).flatMap(([, files]) => files)
  return [...new Map(inOrder.map(file => [file.fid, file])).values()]
}

/** Whether all chosen entries are known: a link may name some on pages that nobody has seen. */
export function isComplete({ isAll, marked }: Choice, pages: Pages, lastPage: number): boolean {
  if (pages.size >= lastPage) return true
  if (isAll) return false
  const known = new Set(filesOf(pages).map(({ fid }) => fid))
  return [...marked].every(fid => known.has(fid))
}
