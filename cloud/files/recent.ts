import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import type { SqlValue } from '../core/database.ts'
import { flagField, listField, numberField, textField } from '../core/fields.ts'
import type { FileRow } from './file-row.ts'
import type { Files } from './files.ts'
import { CATEGORY_NAMES } from './listing.ts'
import type { RecentRecord, RecentSource } from './recent-records.ts'

/** The list of recent actions contains this many files of each action. Clients request the other files separately. */
const FIRST_FILES = 10
/** To find the recently used folders, the service looks at this many of the user's last actions. */
const RECORDS_FOR_FOLDERS = 300
const VIEWS: readonly string[] = ['VIEW_FILE', 'VIEW_PIC', 'PLAY']

type EventRow = FileRow & { event_tm: number }

export function registerRecent(cloud: Cloud, files: Files): void {
  const { db } = cloud
  const { tree, recent } = files

  /** The SQL condition for the categories of files that a query asks for. */
  const wanted = (query: Record<string, string>): { sql: string; values: SqlValue[] } => {
    const only = CATEGORY_NAMES.get(query['q_cat'] ?? '') ?? 0
    const without = CATEGORY_NAMES.get(query['ex_cat'] ?? '') ?? -1
    return { sql: 'files.bin = 0 AND (?1 = 0 OR category = ?1) AND category <> ?2', values: [only, without] }
  }

  const describe = (row: EventRow, record: RecentRecord) => ({
    ...files.describe(row),
    event_extra: { event_tm: row.event_tm, recent_created_at: row.event_tm, fromwhere: record.source },
  })

  const filesOf = (record: RecentRecord, query: Record<string, string>, below: number, size: number) => {
    const { sql, values } = wanted(query)
    const rows = db.all<EventRow>(
      `SELECT files.*, event_tm FROM recent_files JOIN files USING (fid)
       WHERE record = ?3 AND event_tm < ?4 AND ${sql} ORDER BY event_tm DESC, fid LIMIT ?5`,
      ...values,
      record.id,
      below,
      size,
    )
    const last = rows.at(-1)
    if (last && rows.length === size) {
      // Files with the same time must all be on one page, because the next page starts at an earlier time.
      const rest = db.all<EventRow>(
        `SELECT files.*, event_tm FROM recent_files JOIN files USING (fid)
         WHERE record = ?3 AND event_tm = ?4 AND fid > ?5 AND ${sql} ORDER BY fid`,
        ...values,
        record.id,
        last.event_tm,
        last.fid,
      )
      rows.push(...rest)
    }
    const { total } = db.get<{ total: number }>(
      `SELECT count(*) AS total FROM recent_files JOIN files USING (fid) WHERE record = ?3 AND event_tm < ?4 AND ${sql}`,
      ...values,
      record.id,
      below,
    )!
    return { rows, total }
  }

  cloud.drive('POST /1/clouddrive/behavior/event/report', ({ uid, body }) => {
    const source = textField(body, 'source')
    if (!VIEWS.includes(source)) throw new Refusal(14007, 'no such action')
    const fids = listField(body, 'targets').filter(fid => tree.alive(uid, fid))
    recent.add(uid, source as RecentSource, [...new Set(fids)])
    return {}
  })

  cloud.drive('GET /1/clouddrive/behavior/recent/list', ({ uid, query }) => {
    const { sql, values } = wanted(query)
    const isTransfer = query['file_source'] === 'TRANSFER_FILE_LIST'
    const sources = JSON.stringify(isTransfer ? listField(query, 'q_source', []) : [])
    const size = Math.trunc(Math.min(1000, Math.max(1, numberField(query, 'item_size', 100))))
    const records = db.all<RecentRecord>(
      `SELECT * FROM recent_records WHERE uid = ?3 AND max_tm < ?4
         AND (?5 = '' OR platform = ?5)
         AND (?6 = '[]' OR source IN (SELECT value FROM json_each(?6)))
         AND (?7 = 0 OR source LIKE 'TRANSFER%')
         AND EXISTS (SELECT 1 FROM recent_files JOIN files USING (fid) WHERE record = recent_records.id AND ${sql})
       ORDER BY max_tm DESC LIMIT ?8`,
      ...values,
      uid,
      numberField(query, 'max_tm', Number.MAX_SAFE_INTEGER),
      (query['q_plat'] ?? '').toUpperCase(),
      sources,
      Number(isTransfer),
      size,
    )
    const list = records.map(record => {
      const { rows, total } = filesOf(record, query, Number.MAX_SAFE_INTEGER, FIRST_FILES)
      return {
        record_id: `r-${uid}-${record.source}-${record.max_tm}-${record.id}`,
        files: rows.slice(0, FIRST_FILES).map(row => ({
          ...describe(row, record),
          ...(flagField(query, 'fetch_device_info') && { device_info: { device_name: record.device_name } }),
          ...(flagField(query, 'fetch_pdir_name') && {
            pdir_name: tree.find(uid, row.pdir_fid)?.file_name ?? '我的文件',
          }),
        })),
        total_files: total,
        source: record.source,
        platform: record.platform,
        min_tm: record.min_tm,
        max_tm: record.max_tm,
      }
    })
    return { data: { list }, metadata: { server_tm: cloud.now() } }
  })

  cloud.drive('GET /1/clouddrive/behavior/file/list', ({ uid, query }) => {
    // Only the number at the end of `record_id` identifies the record. The text before this number changes when files
    // are added to the record.
    const id = Number(textField(query, 'record_id').split('-').at(-1))
    const record = db.get<RecentRecord>('SELECT * FROM recent_records WHERE id = ? AND uid = ?', id, uid)
    if (!record) throw new Refusal(14007, 'no such record')
    const size = Math.trunc(Math.min(1000, Math.max(1, numberField(query, 'file_size', 100))))
    const { rows, total } = filesOf(
      record,
      query,
      numberField(query, 'max_tm', Number.MAX_SAFE_INTEGER),
      size,
    )
    return { data: { list: rows.map(row => describe(row, record)), total } }
  })

  cloud.drive('GET /1/clouddrive/behavior/recent/count', ({ uid, query }) => {
    const isTransfer = query['file_source'] === 'TRANSFER_FILE_LIST'
    const { total } = db.get<{ total: number }>(
      `SELECT count(*) AS total FROM recent_records JOIN recent_files ON record = recent_records.id JOIN files USING (fid)
       WHERE recent_records.uid = ? AND max_tm > ? AND event_tm > ? AND event_tm <= ? AND files.bin = 0
         AND (? = '' OR platform = ?) AND source IN (SELECT value FROM json_each(?))`,
      uid,
      ...(isTransfer
        ? [0, 0, Number.MAX_SAFE_INTEGER, '', '']
        : [
            numberField(query, 'min_tm', 0),
            numberField(query, 'min_tm', 0),
            numberField(query, 'max_tm', Number.MAX_SAFE_INTEGER),
            (query['q_plat'] ?? '').toUpperCase(),
            (query['q_plat'] ?? '').toUpperCase(),
          ]),
      JSON.stringify(listField(query, 'q_source', [])),
    )!
    return { data: { total }, metadata: { server_tm: cloud.now() } }
  })

  cloud.drive('GET /1/clouddrive/behavior/recent/dirs', ({ uid }) => {
    const rows = db.all<FileRow & { source: string }>(
      `SELECT folder.*, last.source FROM (
         SELECT files.pdir_fid, source, max(event_tm) AS used_at
         FROM (SELECT * FROM recent_records WHERE uid = ? ORDER BY max_tm DESC LIMIT ${RECORDS_FOR_FOLDERS}) AS record
         JOIN recent_files ON recent_files.record = record.id JOIN files USING (fid)
         WHERE files.bin = 0 GROUP BY files.pdir_fid
       ) AS last JOIN files AS folder ON folder.fid = last.pdir_fid
       WHERE folder.bin = 0 ORDER BY used_at DESC LIMIT 20`,
      uid,
    )
    return { data: { list: rows.map(row => ({ ...files.describe(row), source: row.source })) } }
  })
}
