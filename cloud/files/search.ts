import type { Cloud } from '../core/cloud.ts'
import { flagField } from '../core/fields.ts'
import { type Page, pageMetadata, pageOf } from '../core/lists.ts'
import type { FileRow } from './file-row.ts'
import type { Files } from './files.ts'
import { Category } from './kinds.ts'
import { fileOrder } from './listing.ts'
import { highlight, isIn } from './names.ts'

type FirstRow = Pick<FileRow, 'fid' | 'file_name' | 'file_type'>

/**
 * Returns an SQL query for all folders and the first files of each category, in the order of `sort`. Indexes make this
 * query fast.
 */
function firstRows(sort: string, listed: string): string {
  const existing = 'SELECT * FROM files WHERE uid = ?1'
  const firsts = Object.values(Category).map(
    category =>
      `SELECT * FROM (${existing} AND ${listed} AND category = ${category} ORDER BY ${sort} LIMIT ?2)`,
  )
  return `SELECT fid, file_name, file_type FROM (
    ${[`${existing} AND bin = 0 AND file_type = 0`, ...firsts].join(' UNION ALL ')}
  ) AS files ORDER BY ${sort}`
}

export function registerSearch(cloud: Cloud, files: Files): void {
  const { db } = cloud
  /** For each user and searched text: how many names contain the text. Each page of results needs this number. */
  const totals = new Map<string, Map<string, number>>()
  files.tree.onChange(uid => totals.delete(uid))
  cloud.onSeed(() => totals.clear())

  const found = `FROM file_names CROSS JOIN files ON files.id = file_names.rowid
    WHERE file_names MATCH ? AND files.bin = 0 AND files.uid = ?`

  const count = (uid: string, match: string): number => {
    const known = totals.get(uid) ?? new Map<string, number>()
    const total =
      known.get(match) ?? db.get<{ number: number }>(`SELECT count(*) AS number ${found}`, match, uid)!.number
    if (known.size >= 100) known.clear()
    totals.set(uid, known.set(match, total))
    return total
  }

  /**
   * A fast search for a text that many names contain. It checks only the folders, and the first files in the requested
   * order. Returns undefined if the results don't fill the requested page.
   */
  const amongFirst = (uid: string, wanted: string, sort: string, page: Page): FileRow[] | undefined => {
    const end = page.offset + page.size
    let filesLeft = 2 * end
    const isWanted = isIn(wanted)
    const fids: string[] = []
    for (const row of db.all<FirstRow>(firstRows(sort, files.tree.listed()), uid, filesLeft)) {
      if (isWanted(row.file_name)) fids.push(row.fid)
      // The query returns at most `2 * end` files of each category. After the first `2 * end` files, its result may
      // have gaps, so the search ends.
      if (fids.length === end || (row.file_type === 1 && --filesLeft === 0)) break
    }
    if (fids.length < end) return undefined
    return fids.slice(page.offset).map(fid => files.tree.need(uid, fid))
  }

  cloud.drive('GET /2/clouddrive/file/search', ({ uid, query }) => {
    const page = pageOf(query, 100)
    const wanted = (query['q'] ?? '').trim()
    if (wanted === '') return { data: { list: [] }, metadata: pageMetadata(page, 0, () => 0) }
    const match = files.tree.names.query(uid, wanted)
    const sort = fileOrder(query['_sort'] ?? '', 'file_type:asc,updated_at:desc')
    const total = count(uid, match)
    const isCommon = total > 20 * (page.offset + page.size)
    const rows =
      (isCommon && amongFirst(uid, wanted, sort, page)) ||
      // Sort only the ids, and then read the whole rows of this page.
      db.all<FileRow>(
        `SELECT files.* FROM (SELECT files.id ${found} ORDER BY ${sort} LIMIT ? OFFSET ?)
         CROSS JOIN files USING (id) ORDER BY ${sort}`,
        match,
        uid,
        page.size,
        page.offset,
      )
    return {
      data: {
        list: rows.map(row => ({
          ...files.describe(row),
          ...(flagField(query, '_is_hl') && { hl_file_name: highlight(row.file_name, wanted) }),
        })),
      },
      metadata: pageMetadata(page, rows.length, () => total),
    }
  })
}
