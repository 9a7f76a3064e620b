import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import type { SqlValue } from '../core/database.ts'
import { flagField, listField, numberField, textField } from '../core/fields.ts'
import { orderBy, pageMetadata, pageOf } from '../core/lists.ts'
import { type FileRow, ROOT } from './file-row.ts'
import type { Files } from './files.ts'
import { Category } from './kinds.ts'

/** The number for each category name that a query can contain. */
export const CATEGORY_NAMES: ReadonlyMap<string, number> = new Map([
  ['video', Category.video],
  ['audio', Category.audio],
  ['image', Category.image],
  ['document', Category.document],
  ['bt', Category.torrent],
  ['other', Category.other],
  ['package', Category.archive],
])

const FILE_ORDER = {
  file_name: 'name_key',
  updated_at: 'updated_at',
  created_at: 'created_at',
  l_created_at: 'l_created_at',
  size: 'size',
}
const ORDER = { ...FILE_ORDER, file_type: 'file_type', category: 'category' }

/** Folders that have changed within this time count as recently changed. */
const RECENT_MS = 7 * 86_400_000

/**
 * A client can ask for files by the way in which they came into the drive. Some of these ways stand for several values
 * of `file_source`, which are listed here.
 */
const ORIGINS: Record<string, string[]> = { SAVE_AS_ALL: ['SAVE_AS_ALL', 'SAVE_AS', 'TRANSFER_SAVEAS'] }

/**
 * Files with equal sort keys are ordered by their id, in the same direction. So an index already contains the whole
 * order, and nothing has to be sorted.
 */
function order(sort: string, columns: Readonly<Record<string, string>>, standard: string): string {
  const wanted = orderBy(sort, columns, '') === '' ? standard : sort
  return orderBy(wanted, columns, /:desc\s*$/i.test(wanted) ? 'files.fid DESC' : 'files.fid')
}

/** The order that `_sort` of a query asks for. Also used by other lists of files. */
export const fileOrder = (sort: string, standard = 'file_type:asc,file_name:asc') =>
  order(sort, ORDER, standard)

export function registerListing(cloud: Cloud, files: Files): void {
  const { db } = cloud
  const { tree } = files
  const count = (sql: string, ...values: SqlValue[]) =>
    db.get<{ number: number }>(sql, ...values)?.number ?? 0

  cloud.drive('GET /1/clouddrive/file/sort', ({ uid, query }) => {
    const pdir = tree.needFolder(uid, textField(query, 'pdir_fid', ROOT))
    const page = pageOf(query, 100)
    const rows = db.all<FileRow>(
      `SELECT * FROM files WHERE uid = ? AND pdir_fid = ? AND bin = 0
       ORDER BY ${order(query['_sort'] ?? '', ORDER, 'file_type:asc,updated_at:desc')} LIMIT ? OFFSET ?`,
      uid,
      pdir,
      page.size,
      page.offset,
    )
    const withSubDirs = flagField(query, '_fetch_sub_dirs')
    const recentSize = Math.trunc(Math.min(100, numberField(query, 'recent_file_size', 0)))
    const recent =
      recentSize > 0
        ? db.all<FileRow>(
            `SELECT * FROM files WHERE uid = ? AND pdir_fid = ? AND bin = 0 AND file_type = 0 AND updated_at > ?
             ORDER BY updated_at DESC, fid LIMIT ?`,
            uid,
            pdir,
            cloud.now() - RECENT_MS,
            recentSize,
          )
        : []
    const total = () =>
      pdir === ROOT
        ? count('SELECT count(*) AS number FROM files WHERE uid = ? AND pdir_fid = ? AND bin = 0', uid, pdir)
        : tree.need(uid, pdir).include_items
    return {
      data: {
        list: rows.map(row => ({
          ...files.describe(row),
          ...(withSubDirs && row.file_type === 0 && { has_sub_dirs: row.sub_dirs > 0 }),
        })),
        recent_file_list: recent.map(row => ({
          ...files.describe(row),
          event_extra: { recent_created_at: row.updated_at },
        })),
      },
      metadata: pageMetadata(page, rows.length, total),
    }
  })

  /** Files of one category from the whole drive. */
  const byCategory = (uid: string, query: Record<string, string>, category: number) => {
    const page = pageOf(query, 100)
    const sources = listField(query, 'source', []).map(source => source.toUpperCase())
    const origins = [...new Set(sources.flatMap(source => ORIGINS[source] ?? source))].slice(0, 50)
    const sort = order(query['_sort'] ?? '', FILE_ORDER, 'updated_at:desc')
    const from = `FROM files WHERE uid = ? AND category = ? AND ${tree.listed()}`
    // An index of the database sorts the files of each `file_source` separately. So the query takes the first files of
    // each wanted source, and then sorts only these few files together.
    const first = `SELECT * FROM (SELECT files.* ${from} AND file_source = ? ORDER BY ${sort} LIMIT ?)`
    const rows =
      origins.length === 0
        ? db.all<FileRow>(
            `SELECT * ${from} ORDER BY ${sort} LIMIT ? OFFSET ?`,
            uid,
            category,
            page.size,
            page.offset,
          )
        : db.all<FileRow>(
            `SELECT * FROM (${origins.map(() => first).join(' UNION ALL ')}) AS files ORDER BY ${sort} LIMIT ? OFFSET ?`,
            ...origins.flatMap(origin => [uid, category, origin, page.offset + page.size]),
            page.size,
            page.offset,
          )
    const number = `SELECT sum(number) AS number FROM file_counts WHERE uid = ? AND category = ?`
    const total = () =>
      origins.length === 0
        ? count(number, uid, category)
        : count(
            `${number} AND file_source IN (SELECT value FROM json_each(?))`,
            uid,
            category,
            JSON.stringify(origins),
          )
    return { data: { list: rows.map(files.describe) }, metadata: pageMetadata(page, rows.length, total) }
  }

  cloud.drive('GET /1/clouddrive/file/category', ({ uid, query }) => {
    const name = query['cat'] ?? ''
    const category = CATEGORY_NAMES.get(name)
    if (category !== undefined) return byCategory(uid, query, category)
    if (name !== '') throw new Refusal(14007, 'no such category')
    const page = pageOf(query, 100)
    const labels = query['labels'] ?? ''
    const where = `uid = ? AND ${labels ? "bin = 0 AND labels <> '' AND labels = ?" : `${tree.listed()} AND labels <> ?`}`
    const values = [uid, labels || '-']
    const rows = db.all<FileRow>(
      `SELECT * FROM files WHERE ${where}
       ORDER BY ${order(query['_sort'] ?? '', ORDER, 'updated_at:desc')} LIMIT ? OFFSET ?`,
      ...values,
      page.size,
      page.offset,
    )
    const total = () => count(`SELECT count(*) AS number FROM files WHERE ${where}`, ...values)
    return { data: { list: rows.map(files.describe) }, metadata: pageMetadata(page, rows.length, total) }
  })

  cloud.drive('GET /1/clouddrive/file/general_search', ({ uid, query }) =>
    byCategory(uid, query, CATEGORY_NAMES.get(query['cat'] || 'image') ?? Category.image),
  )

  cloud.drive('GET /1/clouddrive/file/advanced_preview', ({ uid, query }) => {
    const current = tree.need(uid, textField(query, 'cur_fid'))
    const size = Math.min(100, pageOf(query, 15).size)
    const pdir = query['pdir_fid'] ?? ''
    const wanted = (query['q'] ?? '').trim()
    const sort = (query['_sort'] ?? '')
      .split(',')
      .find(part => Object.hasOwn(FILE_ORDER, part.split(':')[0]!))
    const [field = 'l_created_at', direction = 'asc'] = (sort ?? 'l_created_at:desc').split(':')
    const column = FILE_ORDER[field as keyof typeof FILE_ORDER]
    const value = db.get<{ value: SqlValue }>(
      `SELECT ${column} AS value FROM files WHERE fid = ?`,
      current.fid,
    )!.value
    const neighbours = (after: boolean) => {
      const isUp = after === (direction.toLowerCase() !== 'desc')
      const [sign, way] = isUp ? ['>', 'ASC'] : ['<', 'DESC']
      const where = [
        `uid = ? AND category = ${Category.image} AND ${tree.listed()}`,
        `(${column}, fid) ${sign} (?, ?)`,
        ...(pdir ? ['pdir_fid = ?'] : []),
        ...(wanted ? ['id IN (SELECT rowid FROM file_names WHERE file_names MATCH ?)'] : []),
      ]
      return db.all<FileRow>(
        `SELECT * FROM files WHERE ${where.join(' AND ')} ORDER BY ${column} ${way}, fid ${way} LIMIT ?`,
        ...[
          uid,
          value,
          current.fid,
          ...(pdir ? [pdir] : []),
          ...(wanted ? [tree.names.query(uid, wanted)] : []),
          size,
        ],
      )
    }
    const before = query['direction'] === 'after' ? [] : neighbours(false).reverse()
    const after = query['direction'] === 'before' ? [] : neighbours(true)
    return { data: [...before, current, ...after].map(files.describe) }
  })

  cloud.drive('GET /1/clouddrive/file/info', ({ uid, query }) => {
    const row = tree.find(uid, textField(query, 'fid'))
    if (!row) throw new Refusal(21001, 'no such file')
    const above = tree.fullPath(row)
    const md5 = row.content && files.contents.get(row.content)?.md5
    return {
      data: {
        ...files.describe(row),
        ...(md5 && { md5 }),
        path: ['', ...above.map(({ file_name }) => file_name), row.file_name].join('/'),
        ...(flagField(query, '_fetch_full_path') && { full_path: above }),
      },
    }
  })

  cloud.drive('GET /1/clouddrive/file/info/list', ({ uid, query }) => ({
    data: listField(query, 'fids')
      .flatMap(fid => tree.alive(uid, fid) ?? [])
      .map(files.describe),
  }))

  cloud.drive('POST /1/clouddrive/file/info/path_list', ({ uid, body }) => ({
    data: listField(body, 'file_path')
      .map(path => tree.byPath(uid, path))
      .filter(row => row?.file_type === 0)
      .map(row => files.describe(row!)),
  }))
}
