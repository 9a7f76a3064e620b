import type { Cloud } from '../core/cloud.ts'
import { DAY } from './tiers.ts'

interface Benefit {
  uid: string
  source: string
  capacity: number
  stime: number
  etime: number
  /** 1 if the user no longer has this space. */
  ended: 0 | 1
}

/**
 * Extra space for a limited time. `source` says what the user got it for, such as the first sign-in. A user gets space
 * only once for each `source`.
 */
export class Benefits {
  private readonly cloud: Cloud

  constructor(cloud: Cloud) {
    this.cloud = cloud
    cloud.db.migrate('benefits', [
      `CREATE TABLE benefits (
        uid TEXT NOT NULL,
        source TEXT NOT NULL,
        capacity INTEGER NOT NULL,
        stime INTEGER NOT NULL,
        etime INTEGER NOT NULL,
        ended INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (uid, source)
      ) WITHOUT ROWID`,
    ])
  }

  find(uid: string, source: string): Benefit | undefined {
    return this.cloud.db.get('SELECT * FROM benefits WHERE uid = ? AND source = ?', uid, source)
  }

  /** Undefined if the user has already got space for this `source`. */
  give(uid: string, source: string, capacity: number, days: number): Benefit | undefined {
    const now = this.cloud.now()
    const added = this.cloud.db.run(
      'INSERT OR IGNORE INTO benefits (uid, source, capacity, stime, etime) VALUES (?, ?, ?, ?, ?)',
      uid,
      source,
      capacity,
      now,
      now + days * DAY,
    )
    if (added === 0) return undefined
    this.grow(uid, capacity)
    return this.find(uid, source)
  }

  takeBack(uid: string, source: string): Benefit | undefined {
    const benefit = this.find(uid, source)
    if (benefit?.ended === 0) this.end(benefit)
    return benefit
  }

  settle(uid: string): void {
    const over = this.cloud.db.all<Benefit>(
      'SELECT * FROM benefits WHERE uid = ? AND ended = 0 AND etime <= ?',
      uid,
      this.cloud.now(),
    )
    for (const benefit of over) this.end(benefit)
  }

  private end({ uid, source, capacity }: Benefit): void {
    this.cloud.db.run('UPDATE benefits SET ended = 1 WHERE uid = ? AND source = ?', uid, source)
    this.grow(uid, -capacity)
  }

  private grow(uid: string, bytes: number): void {
    this.cloud.db.run(
      'UPDATE users SET total_capacity = max(0, total_capacity + ?) WHERE uid = ?',
      bytes,
      uid,
    )
  }
}
