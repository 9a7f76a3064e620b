import type { Database } from '../core/database.ts'

/**
 * The SQL condition for files that appear in lists. The database has indexes for only these files, and a query can use
 * these indexes only if it contains this condition.
 */
export const LISTED = 'is_listed = 1 AND bin = 0 AND file_type = 1'

/**
 * Adds new files to the indexes by which files are listed, many at a time. Adding them one by one would take longer
 * than all the rest of an upload. Call this before a query that uses `LISTED`.
 */
export function listNewFiles(db: Database): void {
  db.run(
    `UPDATE files SET is_listed = 1 WHERE id > (SELECT coalesce(max(id), 0) FROM files WHERE is_listed = 1)`,
  )
}
