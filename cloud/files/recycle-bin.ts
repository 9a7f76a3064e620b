import type { Cloud } from '../core/cloud.ts'
import { listField, numberField } from '../core/fields.ts'
import { orderBy, pageOf } from '../core/lists.ts'
import type { CloudRequest } from '../core/request.ts'
import type { User } from '../core/users.ts'
import type { FileRow } from './file-row.ts'
import type { Files } from './files.ts'

const DAY = 86_400_000
/** After the normal recycle bin, an entry stays in a second, "deep" bin for this many days. */
const DEEP_DAYS = 10

const ORDER = {
  move_recycle_at: 'move_recycle_at',
  // All entries of a user stay in the normal bin for the same time. So they reach the second, "deep" bin in the order
  // of their deletion.
  move_deep_recycle_at: 'move_recycle_at',
  file_name: 'name_key',
  size: 'size',
}

function daysFor({ member_type }: User): number {
  if (member_type === 'Z_VIP') return 60
  return member_type === 'SUPER_VIP' || member_type === 'EXP_SVIP' ? 30 : 10
}

export function registerRecycleBin(cloud: Cloud, files: Files): void {
  const { db } = cloud

  /**
   * Returns two points in time. Files that were deleted between them are now in the recycle bin or, with `isDeep`, in
   * the second, "deep" bin.
   */
  const bounds = (user: User, isDeep: boolean) => {
    const ends = cloud.now() - daysFor(user) * DAY
    return isDeep ? { from: ends - DEEP_DAYS * DAY, to: ends } : { from: ends, to: cloud.now() }
  }

  const records = (uid: string, from: number, to: number) =>
    db
      .all<{ record: number }>(
        'SELECT record FROM recycled WHERE uid = ? AND move_recycle_at > ? AND move_recycle_at <= ?',
        uid,
        from,
        to,
      )
      .map(({ record }) => record)

  /** Deletes entries for good after their time in both recycle bins: the normal one, and then the "deep" one. */
  const purgeEnded = (user: User) =>
    files.recycled.purge(user.uid, records(user.uid, 0, bounds(user, true).from))
  cloud.everyMinute(() => {
    for (const user of cloud.users.list()) purgeEnded(user)
  })

  const list =
    (isDeep: boolean) =>
    ({ user, query }: CloudRequest) => {
      purgeEnded(user)
      const { from, to } = bounds(user, isDeep)
      const page = pageOf(query)
      const sort = orderBy(query['sort'] ?? '', ORDER, 'record DESC')
      const where = 'recycled.uid = ? AND move_recycle_at > ? AND move_recycle_at <= ?'
      const rows = db.all<FileRow & { record: number; move_recycle_at: number }>(
        `SELECT files.*, record, move_recycle_at FROM recycled JOIN files USING (fid) WHERE ${where}
         ORDER BY ${sort} LIMIT ? OFFSET ?`,
        user.uid,
        from,
        to,
        page.size,
        page.offset,
      )
      const { total } = db.get<{ total: number }>(
        `SELECT count(*) AS total FROM recycled WHERE ${where}`,
        user.uid,
        from,
        to,
      )!
      return {
        data: {
          list: rows.map(row => ({
            ...files.describe(row),
            record_id: String(row.record),
            move_recycle_at: row.move_recycle_at,
            invisible_remain: row.move_recycle_at - from,
            ...(isDeep && { move_deep_recycle_at: row.move_recycle_at + daysFor(user) * DAY }),
          })),
          total,
        },
        metadata: { _page: page.page, _size: page.size, _count: rows.length, _total: total },
      }
    }

  /** The records in the `record_list` of a request, or all records of the bin if `select_mode` is 1. */
  const chosen = ({ user, body }: CloudRequest, isDeep: boolean) => {
    const { from, to } = bounds(user, isDeep)
    return numberField(body, 'select_mode', 2) === 1
      ? records(user.uid, from, to)
      : listField(body, 'record_list').map(Number)
  }

  const recover = (isDeep: boolean) => (request: CloudRequest) =>
    cloud.tasks.start(request.uid, 'recover', () => {
      files.recycled.recover(request.uid, chosen(request, isDeep))
      return {}
    })

  cloud.drive('GET /1/clouddrive/file/recycle/list', list(false))
  cloud.drive('GET /1/clouddrive/file/deep_recycle/list', list(true))
  cloud.drive('POST /1/clouddrive/file/recycle/recover', recover(false))
  cloud.drive('POST /1/clouddrive/file/deep_recycle/recover', recover(true))
  cloud.drive('POST /1/clouddrive/file/recycle/remove', request =>
    cloud.tasks.start(request.uid, 'purge', () => {
      files.recycled.purge(request.uid, chosen(request, false))
      return {}
    }),
  )
}
