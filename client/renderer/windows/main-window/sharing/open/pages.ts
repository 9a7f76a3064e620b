import type { DriveFile } from '../../../../api/drive-file.ts'
import type { Choice } from '../../../../controls/choice.ts'

/** The entries of a folder by their page. */
export type Pages = ReadonlyMap<number, readonly DriveFile[]>

/** In their order. One that moved to another page while they came counts once. */
export function filesOf(pages: Pages): DriveFile[] {
  const inOrder = [...pages].sort(([one], [other]) => one - other).flatMap(([, files]) => files)
  return [...new Map(inOrder.map(file => [file.fid, file])).values()]
}

/**
 * Whether all chosen entries are known: a link may name some on pages that nobody has seen. What its owner has changed
 * since a page was looked at may have moved others there, so several pages are never all.
 */
export function isComplete({ isAll, marked }: Choice, pages: Pages, lastPage: number): boolean {
  if (isAll) return lastPage <= 1
  if (pages.size >= lastPage) return true
  const known = new Set(filesOf(pages).map(({ fid }) => fid))
  return [...marked].every(fid => known.has(fid))
}
