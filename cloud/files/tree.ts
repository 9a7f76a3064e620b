import { setImmediate } from 'node:timers/promises'
import { Refusal } from '../core/answers.ts'
import { newId } from '../core/cipher.ts'
import type { Cloud } from '../core/cloud.ts'
import type { Database } from '../core/database.ts'
import { type Content, Contents } from './contents.ts'
import { kindOf } from './kinds.ts'
import { checkName, indexQuery, indexText, numberedName, sortKey } from './names.ts'

export const ROOT = '0'

/** Folders that the service makes at the root and fills; they keep their name and place. */
export const ServiceFolder = {
  shares: '来自：分享',
  links: '来自：云收藏',
  torrents: '来自：BT磁力链下载',
  archives: '来自：云解压',
} as const
const SERVICE_FOLDERS: ReadonlySet<string> = new Set(Object.values(ServiceFolder))

/** What to do when the name is taken. "reuse" answers the entry that is there, "replace" adds a version to it. */
export type Clash = 'reuse' | 'refuse' | 'replace' | 'suffix'

/** One entry of a drive, as it is stored. */
export interface FileRow {
  id: number
  fid: string
  uid: string
  pdir_fid: string
  file_name: string
  /** 0 folder, 1 file. */
  file_type: number
  size: number
  category: number
  format_type: string
  /** Id of its content; "" for folders. */
  content: string
  risk_type: number
  /** "UPLOAD", "BACKUP", "SAVE_AS" …; "" for folders made by hand. */
  file_source: string
  labels: string
  created_at: number
  updated_at: number
  l_created_at: number
  l_updated_at: number
  l_shot_at: number
  duration: number
  /** Number of the present version, from 1. */
  version: number
  include_items: number
  sub_dirs: number
  /** The recycle entry that holds it; 0 while it exists. */
  bin: number
}

/** What the uploading side knows of a file. */
export interface FileFacts {
  format_type?: string
  l_created_at?: number
  l_updated_at?: number
  l_shot_at?: number
  duration?: number
}

export interface NewFile extends FileFacts {
  pdir_fid: string
  file_name: string
  content: Content
  file_source?: string
  labels?: string
  risk_type?: number
  /** "suffix" unless said. */
  clash?: Clash
  /** The id that was promised to the sender; a new one unless said. */
  fid?: string
}

/** Owner and entries, receiver and folder. */
type CopyWish = [
  fromUid: string,
  fids: readonly string[],
  toUid: string,
  toPdirFid: string,
  options?: {
    file_source?: string
    labels?: string
    leaveOut?: (row: FileRow) => boolean
  },
]

/** So many entries are copied in some milliseconds; until then everybody else waits. */
const SLICE = 250

/** So many new names go into the search index together; one by one they cost as much as the files themselves. */
const NAMES = 100

export interface FileChange {
  uid: string
  kind: 'added' | 'changed' | 'moved' | 'removed' | 'restored'
  fids: string[]
}

const COLUMNS = [
  'fid',
  'uid',
  'pdir_fid',
  'file_name',
  'file_type',
  'size',
  'category',
  'format_type',
  'content',
  'risk_type',
  'file_source',
  'labels',
  'created_at',
  'updated_at',
  'l_created_at',
  'l_updated_at',
  'l_shot_at',
  'duration',
] as const
const INSERT = `INSERT INTO files (${COLUMNS}, name_key) VALUES (${COLUMNS.map(() => '?')}, ?) RETURNING *`

type Fresh = Pick<FileRow, (typeof COLUMNS)[number]>

/**
 * The trees of all users. Every change is a transaction of its own or joins the one under way, and refuses with the
 * drive's codes. Methods take the owner first, so nobody reaches an entry of another.
 */
export class FileTree {
  readonly contents: Contents
  private readonly cloud: Cloud
  private readonly db: Database
  private readonly listeners: ((change: FileChange) => void)[] = []

  constructor(cloud: Cloud) {
    this.cloud = cloud
    this.db = cloud.db
    this.db.migrate('files', SCHEMA)
    this.contents = new Contents(cloud)
  }

  /** Called once the change is stored. */
  onChange(listener: (change: FileChange) => void): void {
    this.listeners.push(listener)
  }

  /** Also finds deleted entries: `bin` tells. */
  find(uid: string, fid: string): FileRow | undefined {
    return this.db.get('SELECT * FROM files WHERE fid = ? AND uid = ?', fid, uid)
  }

  /** An entry that exists, else 21001. */
  need(uid: string, fid: string): FileRow {
    const row = this.find(uid, fid)
    if (row?.bin !== 0) throw new Refusal(21001, 'no such file')
    return row
  }

  /** The id of a folder that exists, "0" for the root, else 14013. */
  needFolder(uid: string, fid: string): string {
    if (fid === ROOT || fid === '') return ROOT
    const row = this.find(uid, fid)
    if (row?.bin !== 0 || row.file_type !== 0) throw new Refusal(14013, 'no such folder')
    return fid
  }

  /** By its name in a folder. */
  child(uid: string, pdirFid: string, name: string): FileRow | undefined {
    return this.db.get(
      'SELECT * FROM files WHERE uid = ? AND pdir_fid = ? AND file_name = ? AND bin = 0',
      uid,
      pdirFid,
      name,
    )
  }

  /** All entries of a folder, folders first, by name. */
  children(uid: string, pdirFid: string): FileRow[] {
    return this.db.all(
      'SELECT * FROM files WHERE uid = ? AND pdir_fid = ? AND bin = 0 ORDER BY file_type, name_key, fid',
      uid,
      pdirFid,
    )
  }

  /** "/Photos/2024"; undefined when a step is missing, and for the root, which has no record. */
  byPath(uid: string, path: string): FileRow | undefined {
    let row: FileRow | undefined
    for (const name of steps(path)) {
      row = this.child(uid, row?.fid ?? ROOT, name)
      if (!row) return undefined
    }
    return row
  }

  /** The folders from below the root down to the parent. */
  fullPath(row: FileRow): { fid: string; file_name: string }[] {
    return this.db
      .all<{ fid: string; file_name: string }>(
        `WITH RECURSIVE above (fid, file_name, pdir_fid, depth) AS (
          SELECT fid, file_name, pdir_fid, 0 FROM files WHERE fid = ?
          UNION ALL
          SELECT files.fid, files.file_name, files.pdir_fid, depth + 1 FROM files JOIN above ON files.fid = above.pdir_fid
        ) SELECT fid, file_name FROM above ORDER BY depth DESC`,
        row.pdir_fid,
      )
      .map(({ fid, file_name }) => ({ fid, file_name }))
  }

  /** An entry and all below it. `dir` is the path to the row's folder, beginning with the entry's own name. */
  subtree(uid: string, fid: string): (FileRow & { dir: string })[] {
    const top = this.need(uid, fid)
    const rows = [{ ...top, dir: '' }]
    for (const row of rows) {
      if (row.file_type !== 0) continue
      const dir = row.dir === '' ? row.file_name : `${row.dir}/${row.file_name}`
      for (const child of this.children(uid, row.fid)) rows.push({ ...child, dir })
    }
    return rows
  }

  /** The query of `file_names` that finds all names of a drive that contain `text`. */
  nameQuery(uid: string, text: string): string {
    this.indexNames()
    return indexQuery(uid, text)
  }

  /** `name` if it is free in the folder, else the first free one with a number. */
  freeName(uid: string, pdirFid: string, name: string, isFolder: boolean): string {
    let free = name
    for (let number = 1; this.child(uid, pdirFid, free); number++) free = numberedName(name, number, isFolder)
    return free
  }

  /** Refuses with 32003 when `size` bytes more don't fit into the drive. */
  checkRoom(uid: string, size: number): void {
    const room = this.db.get<{ room: number }>(
      'SELECT total_capacity - use_capacity AS room FROM users WHERE uid = ?',
      uid,
    )
    if (size > 0 && size > (room?.room ?? 0)) throw new Refusal(32003, 'the drive is full')
  }

  /** "refuse" unless said; a file of that name never counts as the folder. */
  createFolder(
    uid: string,
    pdirFid: string,
    name: string,
    { clash = 'refuse', file_source = '' }: { clash?: Clash; file_source?: string } = {},
  ): FileRow {
    return this.db.transaction(() => {
      const pdir = this.needFolder(uid, pdirFid)
      let free = checkName(name)
      let taken = this.child(uid, pdir, free)
      if (taken && clash === 'refuse') throw new Refusal(23008, 'the name exists')
      // Beside a file of that name, the numbered folder is the one to reuse: an upload asks for it again and again.
      for (let number = 1; taken; number++) {
        if (taken.file_type === 0 && clash !== 'suffix') return taken
        free = numberedName(name, number, true)
        taken = this.child(uid, pdir, free)
      }
      const now = this.cloud.now()
      const row = this.insert({
        ...NOTHING,
        uid,
        pdir_fid: pdir,
        file_name: free,
        file_source,
        created_at: now,
        updated_at: now,
        l_created_at: now,
        l_updated_at: now,
      })
      this.arrived(uid, pdir, [row])
      return row
    })
  }

  /** The last folder of "a/b/c" below `pdirFid`; missing levels are made. The id of `pdirFid` for "". */
  ensureFolder(uid: string, pdirFid: string, path: string): string {
    return this.db.transaction(() => {
      let fid = this.needFolder(uid, pdirFid)
      for (const name of steps(path)) fid = this.createFolder(uid, fid, name, { clash: 'reuse' }).fid
      return fid
    })
  }

  addFile(uid: string, file: NewFile): FileRow {
    return this.db.transaction(() => {
      const pdir = this.needFolder(uid, file.pdir_fid)
      const taken = this.child(uid, pdir, checkName(file.file_name))
      const clash = file.clash ?? 'suffix'
      if (taken && clash === 'refuse') throw new Refusal(23008, 'the name exists')
      if (taken?.file_type === 1) {
        if (clash === 'reuse') return taken
        if (clash === 'replace') return this.addVersion(uid, taken.fid, file.content, file)
      }
      this.checkRoom(uid, file.content.size)
      const now = this.cloud.now()
      const name = taken ? this.freeName(uid, pdir, file.file_name, false) : file.file_name
      const kind = kindOf(name, file.format_type)
      const row = this.insert(
        {
          uid,
          pdir_fid: pdir,
          file_name: name,
          file_type: 1,
          size: file.content.size,
          category: kind.category,
          format_type: kind.format_type,
          content: file.content.id,
          risk_type: file.risk_type ?? 0,
          file_source: file.file_source ?? 'UPLOAD',
          labels: file.labels ?? '',
          created_at: now,
          updated_at: now,
          l_created_at: file.l_created_at || now,
          l_updated_at: file.l_updated_at || file.l_created_at || now,
          l_shot_at: file.l_shot_at ?? 0,
          duration: file.duration ?? 0,
        },
        file.fid,
      )
      this.arrived(uid, pdir, [row])
      return row
    })
  }

  /** New content for a file, which keeps its id; the old one stays as a version. The same bytes add none. */
  addVersion(uid: string, fid: string, content: Content, facts: FileFacts = {}): FileRow {
    return this.db.transaction(() => {
      const row = this.need(uid, fid)
      if (row.file_type !== 1) throw new Refusal(21001, 'not a file')
      const now = this.cloud.now()
      if (content.id !== row.content) {
        this.checkRoom(uid, content.size - row.size)
        this.db.run(
          'INSERT INTO revisions SELECT fid, version, content, size, format_type, updated_at FROM files WHERE fid = ?',
          fid,
        )
        this.db.run(
          'UPDATE files SET content = ?, size = ?, version = version + 1 WHERE fid = ?',
          content.id,
          content.size,
          fid,
        )
        const old = this.db.all<{ version: number; content: string }>(
          'SELECT version, content FROM revisions WHERE fid = ? ORDER BY version DESC LIMIT -1 OFFSET 99',
          fid,
        )
        for (const { version } of old)
          this.db.run('DELETE FROM revisions WHERE fid = ? AND version = ?', fid, version)
        this.contents.release(old.map(revision => revision.content))
      }
      this.db.run(
        'UPDATE files SET updated_at = ?, l_updated_at = ?, duration = ? WHERE fid = ?',
        now,
        facts.l_updated_at || now,
        facts.duration ?? row.duration,
        fid,
      )
      this.tell({ uid, kind: 'changed', fids: [fid] })
      return this.need(uid, fid)
    })
  }

  rename(uid: string, fid: string, name: string): FileRow {
    return this.db.transaction(() => {
      const row = this.need(uid, fid)
      if (row.file_name === name) return row
      if (isServiceFolder(row)) throw new Refusal(23014, 'this folder keeps its name')
      if (this.child(uid, row.pdir_fid, checkName(name))) throw new Refusal(23008, 'the name exists')
      this.setName(row, name)
      this.db.run('UPDATE files SET updated_at = ? WHERE fid = ?', this.cloud.now(), fid)
      this.tell({ uid, kind: 'changed', fids: [fid] })
      return this.need(uid, fid)
    })
  }

  /** All of them or none. "refuse" unless said, "suffix" keeps both. */
  move(uid: string, fids: readonly string[], toPdirFid: string, clash: 'refuse' | 'suffix' = 'refuse'): void {
    this.db.transaction(() => {
      const to = this.needFolder(uid, toPdirFid)
      const above = new Set(
        to === ROOT ? [] : [to, ...this.fullPath(this.need(uid, to)).map(({ fid }) => fid)],
      )
      const moved: FileRow[] = []
      for (const fid of new Set(fids)) {
        const row = this.need(uid, fid)
        if (above.has(fid)) throw new Refusal(23003, '[不能将文件夹移动到自身或其子文件夹中]')
        if (row.pdir_fid === to) continue
        if (isServiceFolder(row)) throw new Refusal(23015, 'this folder keeps its place')
        if (this.child(uid, to, row.file_name)) {
          if (clash === 'refuse') throw new Refusal(23008, '[目标文件夹中存在同名文件]')
          this.setName(row, this.freeName(uid, to, row.file_name, row.file_type === 0), to)
        } else this.db.run('UPDATE files SET pdir_fid = ? WHERE fid = ?', to, fid)
        this.countChildren(row.pdir_fid, row, -1)
        moved.push(row)
      }
      if (moved.length > 0) this.arrived(uid, to, moved, 'moved')
    })
  }

  /**
   * Copies entries with all below them, also to another account; contents are shared. Names that are taken get a
   * number. Answers the new entries, in the order of `fids`.
   */
  copy(...wish: CopyWish): FileRow[] {
    return this.db.transaction(() => {
      const steps = this.copying(...wish)
      while (true) {
        const { done, value } = steps.next()
        if (done) return value
      }
    })
  }

  /**
   * The same for any number of entries: all but the first few hundred come behind the answer, so that others get their
   * turn in between. What its owner deletes meanwhile, on either side, is left out.
   */
  copyInSlices(signal: AbortSignal, ...wish: CopyWish): FileRow[] | Promise<FileRow[]> {
    const steps = this.copying(...wish)
    const slice = () =>
      this.db.transaction(() => {
        let step = steps.next()
        for (let number = 1; number < SLICE && !step.done; number++) step = steps.next()
        return step
      })
    const first = slice()
    if (first.done) return first.value
    const rest = async () => {
      while (true) {
        await setImmediate()
        signal.throwIfAborted()
        const { done, value } = slice()
        if (done) return value
      }
    }
    return rest()
  }

  private *copying(
    ...[fromUid, fids, toUid, toPdirFid, options = {}]: CopyWish
  ): Generator<undefined, FileRow[]> {
    const { file_source = 'SAVE_AS', labels = '', leaveOut = () => false } = options
    this.needFolder(toUid, toPdirFid)
    const found: (Pick<FileRow, 'fid' | 'pdir_fid'> & { isTop: boolean })[] = []
    let size = 0
    for (const fid of fids) {
      for (const row of this.below(fromUid, fid)) {
        yield
        if (row.file_type === 1 && leaveOut(row)) continue
        found.push({ fid: row.fid, pdir_fid: row.pdir_fid, isTop: row.fid === fid })
        size += row.size
      }
    }
    this.checkRoom(toUid, size)
    const now = this.cloud.now()
    const copies: string[] = []
    const newFids = new Map<string, string>()
    for (const { fid, pdir_fid, isTop } of found) {
      const row = this.find(fromUid, fid)
      const pdir = isTop ? this.needFolder(toUid, toPdirFid) : newFids.get(pdir_fid)
      if (!row || !pdir || !(isTop || this.countChildren(pdir, row, 1))) continue
      const copy = this.insert({
        ...row,
        uid: toUid,
        pdir_fid: pdir,
        file_name: this.freeName(toUid, pdir, row.file_name, row.file_type === 0),
        file_source,
        labels: isTop ? labels : '',
        created_at: now,
        updated_at: now,
      })
      newFids.set(fid, copy.fid)
      if (isTop) {
        copies.push(copy.fid)
        this.arrived(toUid, pdir, [copy])
      }
      yield
    }
    this.tell({ uid: toUid, kind: 'added', fids: copies })
    return copies.flatMap(fid => this.alive(toUid, fid) ?? [])
  }

  /** An entry and all below it, folders before what they hold. */
  private *below(uid: string, fid: string): Generator<FileRow> {
    const top = this.need(uid, fid)
    yield top
    const folders = top.file_type === 0 ? [fid] : []
    for (const folder of folders) {
      let rows: FileRow[] = []
      do {
        rows = this.db.all<FileRow>(
          `SELECT * FROM files WHERE uid = ? AND pdir_fid = ? AND bin = 0 AND file_name > ?
           ORDER BY file_name LIMIT ${SLICE}`,
          uid,
          folder,
          rows.at(-1)?.file_name ?? '',
        )
        for (const row of rows) {
          if (row.file_type === 0) folders.push(row.fid)
          yield row
        }
      } while (rows.length === SLICE)
    }
  }

  /** Into the recycle bin, each with all below it as one entry. 23004 when they are all there already. */
  remove(uid: string, fids: readonly string[]): void {
    this.db.transaction(() => {
      const rows = [...new Set(fids)].map(fid => {
        const row = this.find(uid, fid)
        if (!row) throw new Refusal(21001, 'no such file')
        return row
      })
      if (rows.length > 0 && rows.every(row => row.bin !== 0)) throw new Refusal(23004, 'already deleted')
      const gone: string[] = []
      for (const { fid } of rows) {
        // Its folder may have taken it along a moment ago.
        const row = this.alive(uid, fid)
        if (!row) continue
        const path = this.fullPath(row)
          .map(({ file_name }) => file_name)
          .join('/')
        const bin = this.db.get<{ record: number }>(
          'INSERT INTO recycled (uid, fid, path, move_recycle_at) VALUES (?, ?, ?, ?) RETURNING record',
          uid,
          fid,
          path,
          this.cloud.now(),
        )!.record
        this.db.run(`UPDATE files SET bin = ? WHERE fid IN (${BELOW})`, bin, fid)
        this.countChildren(row.pdir_fid, row, -1)
        gone.push(fid)
      }
      this.tell({ uid, kind: 'removed', fids: gone })
    })
  }

  /** Out of the bin, into the former folder, which is made again when it is gone. */
  recover(uid: string, records: readonly number[]): FileRow[] {
    return this.db.transaction(() =>
      records.map(record => {
        const entry = this.db.get<{ fid: string; path: string }>(
          'SELECT fid, path FROM recycled WHERE record = ? AND uid = ?',
          record,
          uid,
        )
        if (!entry) throw new Refusal(21001, 'no such entry in the recycle bin')
        const row = this.find(uid, entry.fid)!
        const { size } = this.db.get<{ size: number }>(
          'SELECT sum(size) AS size FROM files WHERE bin = ?',
          record,
        )!
        this.checkRoom(uid, size)
        const pdir =
          row.pdir_fid === ROOT || this.alive(uid, row.pdir_fid)
            ? row.pdir_fid
            : this.ensureFolder(uid, ROOT, this.usablePath(uid, entry.path))
        const name = this.freeName(uid, pdir, row.file_name, row.file_type === 0)
        if (name !== row.file_name) this.setName(row, name)
        this.db.run('UPDATE files SET pdir_fid = ? WHERE fid = ?', pdir, row.fid)
        this.db.run('UPDATE files SET bin = 0 WHERE bin = ?', record)
        this.db.run('DELETE FROM recycled WHERE record = ?', record)
        this.arrived(uid, pdir, [row], 'restored')
        return this.need(uid, row.fid)
      }),
    )
  }

  /** Out of the bin for ever. */
  purge(uid: string, records: readonly number[]): void {
    this.db.transaction(() => {
      for (const record of records) {
        if (!this.db.run('DELETE FROM recycled WHERE record = ? AND uid = ?', record, uid)) continue
        const contents = this.db.all<{ content: string }>(
          `SELECT content FROM files WHERE bin = ?1 AND content <> '' UNION
           SELECT revisions.content FROM revisions JOIN files USING (fid) WHERE bin = ?1`,
          record,
        )
        this.indexNames()
        this.db.run('DELETE FROM file_names WHERE rowid IN (SELECT id FROM files WHERE bin = ?)', record)
        this.db.run('DELETE FROM revisions WHERE fid IN (SELECT fid FROM files WHERE bin = ?)', record)
        this.db.run('DELETE FROM files WHERE bin = ?', record)
        this.contents.release(contents.map(({ content }) => content))
      }
    })
  }

  private tell(change: FileChange): void {
    if (change.fids.length === 0) return
    this.db.onceStored(() => {
      for (const listener of this.listeners) listener(change)
    })
  }

  private alive(uid: string, fid: string): FileRow | undefined {
    const row = this.find(uid, fid)
    return row?.bin === 0 ? row : undefined
  }

  /** A file may have taken the name of a former folder; then the path ends above it. */
  private usablePath(uid: string, path: string): string {
    const names = steps(path)
    let fid = ROOT
    for (const [depth, name] of names.entries()) {
      const row = this.child(uid, fid, name)
      if (!row) break
      if (row.file_type !== 0) return names.slice(0, depth).join('/')
      fid = row.fid
    }
    return path
  }

  private insert(row: Fresh | Omit<Fresh, 'fid'>, fid = newId()): FileRow {
    const fresh = { ...row, fid }
    const stored = this.db.get<FileRow>(
      INSERT,
      ...COLUMNS.map(column => fresh[column]),
      sortKey(row.file_name),
    )!
    if (stored.id % NAMES === 0) this.indexNames()
    return stored
  }

  /** Brings the search index up to date: behind its last entry, names are missing. */
  private indexNames(): void {
    const fresh = this.db.all<Pick<FileRow, 'id' | 'uid' | 'file_name'>>(
      `SELECT id, uid, file_name FROM files
       WHERE id > (SELECT coalesce(max(id), 0) FROM file_names_docsize) ORDER BY id`,
    )
    for (const { id, uid, file_name } of fresh) this.indexName(id, uid, file_name)
  }

  private indexName(id: number, uid: string, name: string): void {
    this.db.run('INSERT INTO file_names (rowid, letters) VALUES (?, ?)', id, indexText(uid, name))
  }

  /** Together with its new folder: on its own, the name may be taken in the old one. */
  private setName(row: FileRow, name: string, pdirFid = row.pdir_fid): void {
    this.indexNames()
    const kind = row.file_type === 0 ? undefined : kindOf(name, row.format_type)
    this.db.run(
      'UPDATE files SET pdir_fid = ?, file_name = ?, name_key = ?, category = ?, format_type = ? WHERE fid = ?',
      pdirFid,
      name,
      sortKey(name),
      kind?.category ?? 0,
      kind?.format_type ?? '',
      row.fid,
    )
    this.db.run('DELETE FROM file_names WHERE rowid = ?', row.id)
    this.indexName(row.id, row.uid, name)
  }

  /** False when the folder does not exist (any more), and for the root, which has no record. */
  private countChildren(pdirFid: string, row: Pick<FileRow, 'file_type'>, change: 1 | -1): boolean {
    const changed = this.db.run(
      'UPDATE files SET include_items = include_items + ?, sub_dirs = sub_dirs + ? WHERE fid = ? AND bin = 0',
      change,
      row.file_type === 0 ? change : 0,
      pdirFid,
    )
    return changed > 0
  }

  /** Clients show a mark on folders that something new has come into. */
  private arrived(
    uid: string,
    pdirFid: string,
    rows: readonly FileRow[],
    kind: FileChange['kind'] = 'added',
  ): void {
    for (const row of rows) this.countChildren(pdirFid, row, 1)
    if (pdirFid !== ROOT)
      this.db.run('UPDATE files SET updated_at = ? WHERE fid = ?', this.cloud.now(), pdirFid)
    this.tell({ uid, kind, fids: rows.map(({ fid }) => fid) })
  }
}

export function isServiceFolder(row: Pick<FileRow, 'pdir_fid' | 'file_type' | 'file_name'>): boolean {
  return row.pdir_fid === ROOT && row.file_type === 0 && SERVICE_FOLDERS.has(row.file_name)
}

function steps(path: string): string[] {
  return path.split('/').filter(name => name !== '')
}

const NOTHING = {
  file_type: 0,
  size: 0,
  category: 0,
  format_type: '',
  content: '',
  risk_type: 0,
  labels: '',
  l_shot_at: 0,
  duration: 0,
}

/** The ids of an entry and of all that exists below it. */
const BELOW = `WITH RECURSIVE below (fid) AS (
    SELECT ?
    UNION ALL
    SELECT files.fid FROM files JOIN below ON files.pdir_fid = below.fid AND files.bin = 0
  ) SELECT fid FROM below`

const SCHEMA = [
  `CREATE TABLE files (
    id INTEGER PRIMARY KEY,
    fid TEXT NOT NULL UNIQUE,
    uid TEXT NOT NULL,
    pdir_fid TEXT NOT NULL,
    file_name TEXT NOT NULL,
    name_key TEXT NOT NULL,
    file_type INTEGER NOT NULL,
    size INTEGER NOT NULL,
    category INTEGER NOT NULL,
    format_type TEXT NOT NULL,
    content TEXT NOT NULL,
    risk_type INTEGER NOT NULL,
    file_source TEXT NOT NULL,
    labels TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    l_created_at INTEGER NOT NULL,
    l_updated_at INTEGER NOT NULL,
    l_shot_at INTEGER NOT NULL,
    duration INTEGER NOT NULL,
    version INTEGER NOT NULL DEFAULT 1,
    include_items INTEGER NOT NULL DEFAULT 0,
    sub_dirs INTEGER NOT NULL DEFAULT 0,
    bin INTEGER NOT NULL DEFAULT 0
  );
  -- Two files of one name never stand side by side, whatever happens at the same time.
  CREATE UNIQUE INDEX files_place ON files (pdir_fid, uid, file_name) WHERE bin = 0;
  CREATE INDEX files_bin ON files (bin) WHERE bin <> 0;
  CREATE INDEX files_content ON files (content) WHERE content <> '';
  CREATE INDEX files_labels ON files (uid, labels, updated_at) WHERE labels <> '' AND bin = 0;
  CREATE INDEX files_updated ON files (uid, category, updated_at, fid) WHERE bin = 0 AND file_type = 1;
  CREATE INDEX files_taken ON files (uid, category, l_created_at, fid) WHERE bin = 0 AND file_type = 1;
  CREATE INDEX files_source ON files (uid, category, file_source, l_created_at, fid) WHERE bin = 0 AND file_type = 1;
  CREATE INDEX files_named ON files (uid, category, name_key, fid) WHERE bin = 0 AND file_type = 1;
  CREATE INDEX files_sized ON files (uid, category, size, fid) WHERE bin = 0 AND file_type = 1;

  CREATE VIRTUAL TABLE file_names USING fts5 (letters, content = '', contentless_delete = 1, tokenize = 'ascii');

  CREATE TABLE revisions (
    fid TEXT NOT NULL,
    version INTEGER NOT NULL,
    content TEXT NOT NULL,
    size INTEGER NOT NULL,
    format_type TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (fid, version)
  ) WITHOUT ROWID;
  CREATE INDEX revisions_content ON revisions (content);

  CREATE TABLE recycled (
    record INTEGER PRIMARY KEY AUTOINCREMENT,
    uid TEXT NOT NULL,
    fid TEXT NOT NULL,
    -- Names of the folders above it, for when they are gone too.
    path TEXT NOT NULL,
    move_recycle_at INTEGER NOT NULL
  );
  CREATE INDEX recycled_uid ON recycled (uid, move_recycle_at);

  -- How many files of each category and origin a drive holds: lists name their total without counting.
  CREATE TABLE file_counts (
    uid TEXT NOT NULL,
    category INTEGER NOT NULL,
    file_source TEXT NOT NULL,
    number INTEGER NOT NULL,
    PRIMARY KEY (uid, category, file_source)
  ) WITHOUT ROWID;

  CREATE TRIGGER files_come AFTER INSERT ON files WHEN new.bin = 0 AND new.file_type = 1 BEGIN
    UPDATE users SET use_capacity = use_capacity + new.size WHERE uid = new.uid;
    INSERT INTO file_counts VALUES (new.uid, new.category, new.file_source, 1)
      ON CONFLICT DO UPDATE SET number = number + 1;
  END;
  CREATE TRIGGER files_change AFTER UPDATE OF bin, size, category, file_source ON files
  WHEN new.file_type = 1 AND (new.bin, new.size, new.category, new.file_source) <> (old.bin, old.size, old.category, old.file_source) BEGIN
    UPDATE users SET use_capacity = use_capacity + new.size * (new.bin = 0) - old.size * (old.bin = 0) WHERE uid = new.uid;
    INSERT INTO file_counts VALUES (old.uid, old.category, old.file_source, 0)
      ON CONFLICT DO UPDATE SET number = number - (old.bin = 0);
    INSERT INTO file_counts VALUES (new.uid, new.category, new.file_source, new.bin = 0)
      ON CONFLICT DO UPDATE SET number = number + (new.bin = 0);
  END;`,
  'CREATE INDEX files_folders ON files (uid) WHERE bin = 0 AND file_type = 0',
]
