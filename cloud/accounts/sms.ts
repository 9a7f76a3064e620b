import { randomInt } from 'node:crypto'
import type { Cloud } from '../core/cloud.ts'

const MOST_TRIES = 5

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
    ])
  }

  static isMobile(text: string): boolean {
    return /^1[3-9]\d{9}$/.test(text)
  }

  /** `purpose` keeps codes apart: one for signing in binds no phone. */
  send(mobile: string, purpose: string): void {
    const code = String(randomInt(10_000)).padStart(4, '0')
    this.cloud.db.run(
      'INSERT OR REPLACE INTO sms_codes (mobile, purpose, code, made_at) VALUES (?, ?, ?, ?)',
      mobile,
      purpose,
      code,
      this.cloud.now(),
    )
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
