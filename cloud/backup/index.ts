import type { Accounts } from '../accounts/index.ts'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, numberField, textField } from '../core/fields.ts'
import type { CloudRequest } from '../core/request.ts'
import type { Files } from '../files/index.ts'
import type { Transfers } from '../transfers/index.ts'
import { BackupSettings, backupType } from './settings.ts'

interface BackupRecord {
  id: string
  updated_at: number
  size: number
  fid: string
}

const Judgement = { upload: 0, known: 1 } as const

/** Backups: folders on computers, with a copy of each in the drive. */
export function registerBackup(cloud: Cloud, accounts: Accounts, files: Files, transfers: Transfers): void {
  const { db } = cloud
  const settings = new BackupSettings(cloud, files.tree)
  db.migrate('backup-records', [
    `CREATE TABLE backup_records (
      id INTEGER PRIMARY KEY,
      uid TEXT NOT NULL,
      dir_id INTEGER NOT NULL,
      local_dir_path TEXT NOT NULL,
      name TEXT NOT NULL,
      updated_at INTEGER NOT NULL DEFAULT 0,
      size INTEGER NOT NULL DEFAULT 0,
      fid TEXT NOT NULL DEFAULT '',
      UNIQUE (dir_id, local_dir_path, name)
    );
    CREATE TABLE backup_states (
      backup_id TEXT NOT NULL,
      type TEXT NOT NULL,
      start_at INTEGER NOT NULL,
      status INTEGER NOT NULL,
      code TEXT NOT NULL,
      msg TEXT NOT NULL,
      PRIMARY KEY (backup_id, type)
    ) WITHOUT ROWID;`,
  ])

  cloud.drive('GET /1/clouddrive/pc/backup/setting', ({ uid, device }) => ({
    data: settings.describe(uid, device),
  }))

  cloud.drive('POST /1/clouddrive/pc/backup/setting', request => {
    const { uid } = request.userWithPhone
    const { type, paths, ext } = contentOf(request.body)
    const { device } = request
    const model = textField(request.body, 'device_model')
    for (const path of paths) settings.add({ uid, device, model }, { type, path }, ext)
    return { data: settings.describe(uid, device) }
  })

  cloud.drive('POST /1/clouddrive/pc/backup/setting/delete', ({ uid, device, body }) => {
    const { type, paths } = contentOf(body)
    settings.remove(uid, device, type, paths)
    return { data: settings.describe(uid, device) }
  })

  cloud.drive('POST /1/clouddrive/pc/backup/judge', ({ uid, body }) => {
    const backup = settings.byId(uid, textField(body, 'backup_id'))
    const dir =
      backup && settings.dir(backup, backupType(textField(body, 'backup_type')), textField(body, 'dir_path'))
    if (!dir) throw new Refusal(14013, 'this folder is not backed up')
    if (!Array.isArray(body['files'])) throw new Refusal(14007, 'field files is missing or faulty')
    return {
      data: {
        ...settings.folders(backup, dir),
        files: body['files'].map((file: Record<string, unknown> | null) => judge(uid, dir.id, file ?? {})),
      },
    }
  })

  function judge(uid: string, dirId: number, file: Record<string, unknown>) {
    const place = [dirId, textField(file, 'local_dir_path', ''), textField(file, 'name')] as const
    db.run(
      'INSERT OR IGNORE INTO backup_records (uid, dir_id, local_dir_path, name) VALUES (?, ?, ?, ?)',
      uid,
      ...place,
    )
    const record = db.get<BackupRecord>(
      'SELECT * FROM backup_records WHERE dir_id = ? AND local_dir_path = ? AND name = ?',
      ...place,
    )!
    const fid = files.tree.alive(uid, record.fid)?.fid ?? ''
    const isKnown =
      fid !== '' &&
      record.updated_at === numberField(file, 'updated_at') &&
      record.size === numberField(file, 'size')
    return {
      backup_record_id: String(record.id),
      backup_status: isKnown ? Judgement.known : Judgement.upload,
      fid,
    }
  }

  transfers.uploads.onUploaded(({ uid, row, backup_record_id, l_updated_at }) => {
    if (backup_record_id === '') return
    db.run(
      'UPDATE backup_records SET updated_at = ?, size = ?, fid = ? WHERE id = ? AND uid = ?',
      l_updated_at,
      row.size,
      row.fid,
      backup_record_id,
      uid,
    )
  })

  cloud.drive('POST /1/clouddrive/backup/task/sync', ({ uid, body }) => {
    const backup = settings.byId(uid, textField(body, 'backup_id'))
    if (!backup) throw new Refusal(14007, 'no such backup')
    const status = numberField(body, 'backup_status')
    if (![1, 2, 3, 4].includes(status)) throw new Refusal(14007, `there is no status ${status}`)
    // Clients report the state of each run of a backup. These reports can arrive in any order, so a report about an
    // earlier run must not replace one about a later run.
    db.run(
      `INSERT INTO backup_states VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE
       SET start_at = excluded.start_at, status = excluded.status, code = excluded.code, msg = excluded.msg
       WHERE excluded.start_at >= start_at`,
      backup.backup_id,
      backupType(textField(body, 'backup_type')),
      numberField(body, 'start_at'),
      status,
      textField(body, 'code', ''),
      textField(body, 'msg', ''),
    )
  })

  accounts.describeBackups(uid => {
    const types = settings.typesOf(uid)
    const has = (type: string) => (types.has(type) ? 1 : 0)
    const any = types.size > 0 ? 1 : 0
    return {
      backup_status: any ? 'ON' : 'OFF',
      has_pc_pnl: any,
      only_pc_client: any,
      backup_wx: has('WEIXIN'),
      backup_qq: has('QQ'),
      backup_dir: has('FILE_DIR'),
      backup_desktop: has('DESKTOP'),
      backup_dl: has('DOWNLOAD'),
      backup_doc: has('DOCUMENT'),
    }
  })
}

/** The client sends a list, which always has one entry. */
function contentOf(body: CloudRequest['body']) {
  const content = Array.isArray(body['backup_content']) ? body['backup_content'][0] : undefined
  if (typeof content !== 'object' || content === null) {
    throw new Refusal(14007, 'field backup_content is missing or faulty')
  }
  const paths = Array.isArray(content.backup_dirs) ? listField(content, 'backup_dirs') : []
  if (paths.length === 0 || paths.includes(''))
    throw new Refusal(14007, 'field backup_dirs is missing or faulty')
  const ext = typeof content.ext === 'object' && content.ext !== null ? content.ext : {}
  return { type: backupType(textField(content, 'backup_type')), paths, ext: ext as Record<string, unknown> }
}
