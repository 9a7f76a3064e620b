import { randomInt } from 'node:crypto'
import type { Cloud } from '../core/cloud.ts'

const MOST_TRIES = 5
/** With new codes without end, somebody would soon guess one. */
const MOST_CODES_AN_HOUR = 20
const HOUR_MS = 3_600_000

export interface SmsCode {
  mobile: string
  code: string
  made_at: number
}

/** Codes sent by SMS. Nothing is really sent: whoever holds the phone reads them at the control port. */
export class SmsCodes {
  private readonly cloud: Cloud
  private readonly life: () => number

  constructor(cloud: Cloud) {
    this.cloud = cloud
    this.life = cloud.settings.define('sms_code_life', 300_000)
    cloud.db.migrate('sms', [
      `CREATE TABLE sms_codes (
        mobile TEXT NOT NULL,
        purpose TEXT NOT NULL,
        code TEXT NOT NULL,
        made_at INTEGER NOT NULL,
        tries INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (mobile, purpose)
      ) WITHOUT ROWID`,
      `ALTER TABLE sms_codes ADD COLUMN hour_began INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE sms_codes ADD COLUMN codes_in_hour INTEGER NOT NULL DEFAULT 0;`,
    ])
  }

  static isMobile(text: string): boolean {
    return /^1[3-9]\d{9}$/.test(text)
  }

  /** False when the number has had too many. `purpose` keeps codes apart: one for signing in binds no phone. */
  send(mobile: string, purpose: string, digits: number): boolean {
    const { db, now } = this.cloud
    const time = now()
    const last = db.get<{ hour_began: number; codes_in_hour: number }>(
      'SELECT * FROM sms_codes WHERE mobile = ? AND purpose = ?',
      mobile,
      purpose,
    )
    const hour =
      last && Math.abs(time - last.hour_began) < HOUR_MS ? last : { hour_began: time, codes_in_hour: 0 }
    if (hour.codes_in_hour >= MOST_CODES_AN_HOUR) return false
    db.run(
      `INSERT OR REPLACE INTO sms_codes (mobile, purpose, code, made_at, hour_began, codes_in_hour)
       VALUES (?, ?, ?, ?, ?, ?)`,
      mobile,
      purpose,
      String(randomInt(10 ** digits)).padStart(digits, '0'),
      time,
      hour.hour_began,
      hour.codes_in_hour + 1,
    )
    return true
  }

  /** A right code is used up; a wrong one counts as a try. */
  check(mobile: string, purpose: string, code: string): boolean {
    const { db, now } = this.cloud
    const tried = db.run(
      'UPDATE sms_codes SET tries = tries + 1 WHERE mobile = ? AND purpose = ? AND tries < ? AND made_at > ?',
      mobile,
      purpose,
      MOST_TRIES,
      now() - this.life(),
    )
    if (!tried) return false
    return (
      db.run('DELETE FROM sms_codes WHERE mobile = ? AND purpose = ? AND code = ?', mobile, purpose, code) > 0
    )
  }

  /** Those that still hold, newest first. */
  list(mobile?: string): SmsCode[] {
    const { db, now } = this.cloud
    const codes = db.all<SmsCode>(
      'SELECT mobile, code, made_at FROM sms_codes WHERE made_at > ? ORDER BY made_at DESC',
      now() - this.life(),
    )
    return mobile ? codes.filter(code => code.mobile === mobile) : codes
  }
}
