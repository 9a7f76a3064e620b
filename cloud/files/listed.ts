import type { Database } from '../core/database.ts'

/** What the indexes of lists hold. */
export const LISTED = 'is_listed = 1 AND bin = 0 AND file_type = 1'

/**
 * New files enter most indexes many at a time: one by one, that costs more than all else of an upload. Call it before a
 * query that needs them, which then asks for `is_listed = 1`.
 */
export function listNewFiles(db: Database): void {
  db.run(
    `UPDATE files SET is_listed = 1 WHERE id > (SELECT coalesce(max(id), 0) FROM files WHERE is_listed = 1)`,
  )
}
