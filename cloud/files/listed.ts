import type { Database } from '../core/database.ts'

/**
 * The SQL condition for files that appear in lists. The database has indexes for only these files, and a query can use
 * these indexes only if it contains this condition.
 */
export const LISTED = 'is_listed = 1 AND bin = 0 AND file_type = 1'

/**
 * Adds all new files to the indexes for lists, since adding each file at its upload would be slow. Call this before a
 * query that uses `LISTED`.
 */
export function listNewFiles(db: Database): void {
  db.run(
    `UPDATE files SET is_listed = 1 WHERE id > (SELECT coalesce(max(id), 0) FROM files WHERE is_listed = 1)`,
  )
}
