import { dirname } from 'node:path'
import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'
import { type FoundFiles, isBelow, NO_NAME, type Unreadable } from '../../folders/index.ts'
import { type TaskSource, toTaskError } from '../base-task.ts'
import type { FailedFile, KnownFile } from './backup-files.ts'
import type { BackupRows } from './backup-rows.ts'
import { type FoundFile, RawTaskMap, RestlessFiles, STILL_MS } from './pending-files.ts'
import { RemotePaths } from './remote-paths.ts'
import { fromRow, KNOWN_COLUMNS } from './row-formats.ts'
import { problem } from './setbacks.ts'

/** What the ledger needs to know of files that are at work. */
export interface LedgerOwner {
  task(key: string): Pick<FoundFile, 'size' | 'mtimeMs' | 'ctimeMs' | 'ino'> | undefined
  /** It is gone, or another one by now. */
  stopTask(key: string): void
  /** What is in the drive may be gone here. Rejects where the disk doesn't answer. */
  isThere(key: string): Promise<boolean>
  /** What has come of a file, unless it waits or is in the drive. */
  ended(key: string, outcome: 'failed' | 'gone'): void
  changed(): void
  /** Files that may go up at once. */
  found(): void
}

const SCAN = 'scan'
/** What is away for so long hardly ever comes back. */
const REMEMBERED_MS = 30 * 86_400_000

/** Every file of a backed-up folder that isn't at work: in the drive, waiting, or failed. */
export class FileLedger {
  /** In the drive as they were then; the last one was finished last. */
  readonly known = new Map<string, KnownFile>()
  readonly failed = new Map<string, FailedFile>()
  readonly pending = new RawTaskMap()
  readonly restless = new RestlessFiles(files => this.accept(files))
  /** Found between two runs of a mode that has runs. */
  readonly held = new Map<string, FoundFile>()
  /** From where a file goes on: a row of an earlier start, or what was stopped. */
  readonly begun = new Map<string, TaskSource>()
  /** No run is under way, so what is found waits for the next one. */
  isBetweenRuns = false
  private readonly owner: LedgerOwner
  private readonly rows: BackupRows
  /** The user doesn't want to hear of them until they change. */
  private readonly dismissed = new Map<string, number>()
  private readonly remotePaths = new RemotePaths()
  private readonly goneRivals = new Set<string>()
  private unseen: Set<string> | undefined

  constructor(rows: BackupRows, owner: LedgerOwner) {
    this.rows = rows
    this.owner = owner
  }

  /** `dirFid`: the drive's folder. What went into another one, which is gone by now, is not in the drive. */
  async load(pid: string, dirFid: string): Promise<void> {
    const [done, begun] = await Promise.all([
      this.rows.finished(pid, KNOWN_COLUMNS),
      this.rows.unfinished(pid),
    ])
    done.sort((one, other) => one['finishTime'] - other['finishTime'])
    for (const row of done) {
      const { id, relativePath, size, mtimeMs, updateTime, fid, finishTime } = row
      // The former client wrote there when the file was brought up.
      const isVague = !(Math.abs(row['ctimeMs'] - updateTime) <= 1)
      const ino = row['ino'] ?? 0
      const known = { id, size, mtimeMs, ctimeMs: updateTime || finishTime, isVague, ino, fid, finishTime }
      if (dirFid && row['dirFid'] !== dirFid) {
        this.begun.set(relativePath, toDoubted(known))
        continue
      }
      this.known.set(relativePath, known)
      this.remotePaths.claim(relativePath, key => this.known.has(key))
    }
    for (const row of begun) {
      const record = fromRow(row)
      this.begun.set(record['relativePath'], record)
    }
  }

  /** What is known as done may be gone in the drive. Once it is found here again the service is asked. */
  doubtKnown(): void {
    for (const [key, known] of this.known) this.begun.set(key, toDoubted(known))
    this.known.clear()
  }

  find({ paths, sizes, mtimes, ctimes, birthtimes, inos }: FoundFiles, live: boolean): void {
    const now = Date.now()
    const found: FoundFile[] = []
    for (let at = 0; at < paths.length; at++) {
      const key = paths[at]!
      const size = sizes[at]!
      const mtimeMs = mtimes[at]!
      this.unseen?.delete(key)
      const file = {
        ...{ key, size, mtimeMs, ctimeMs: ctimes[at]! },
        ...{ birthtimeMs: birthtimes[at]!, ino: inos[at]! },
      }
      const known = this.known.get(key)
      if (isSame(known, size, mtimeMs) && !wasTouched(known, file)) continue
      if (this.dismissed.get(key) === mtimeMs) continue
      // Somebody may still be writing it.
      if (live || Math.abs(now - mtimeMs) < STILL_MS) this.restless.add(file)
      else found.push(file)
    }
    this.accept(found)
  }

  /** They are as they are for a while, so they may go up. */
  accept(files: readonly FoundFile[]): void {
    for (const file of files) {
      const { key, size, mtimeMs } = file
      const known = this.known.get(key)
      const others = [known, this.owner.task(key), this.failed.get(key)]
      if (others.some(one => isSame(one, size, mtimeMs) && !wasTouched(one, file))) continue
      if (known) {
        // Its row becomes that of the new version. To the service, which goes by size and time, the next one may look
        // like the one that it has.
        this.begun.set(key, { id: known.id, op: 'touch' })
        this.known.delete(key)
      }
      this.forget(key)
      const rival = this.remotePaths.claim(key, other => this.has(other) && !this.goneRivals.delete(other))
      if (rival !== undefined) {
        this.restless.add(file)
        void this.lookFor(rival, file)
      } else if (this.isBetweenRuns) this.held.set(key, file)
      else this.pending.set(file)
    }
    if (files.length > 0) this.owner.found()
    this.owner.changed()
  }

  private async lookFor(rival: string, file: FoundFile): Promise<void> {
    const isThere = await this.owner.isThere(rival).catch(() => undefined)
    // Without an answer it is accepted once more after a while. It may also have changed since, or gone.
    if (isThere === undefined || !this.restless.delete(file.key)) return
    if (isThere) {
      const isNeighbour = dirname(rival) === dirname(file.key)
      this.fail(file, problem('NAME_TAKEN', `网盘中已有同名文件${isNeighbour ? '' : '夹的文件'}`))
    } else {
      this.goneRivals.add(rival)
      this.accept([file])
    }
    this.owner.changed()
  }

  beginScan(): void {
    // What can't be read isn't found again either; the end of the scan tells of it.
    this.unseen = new Set(this.unfinished().filter(key => !this.isUnreadable(key)))
  }

  endScan(unreadable: readonly Unreadable[]): void {
    for (const key of this.unseen ?? []) {
      this.forget(key)
      this.owner.ended(key, 'gone')
    }
    this.unseen = undefined
    const before = new Set(this.failed.keys().filter(key => this.isUnreadable(key)))
    for (const { path, code } of unreadable) {
      if (before.delete(path) || this.dismissed.has(path)) continue
      const tips = code === NO_NAME ? '文件名无法识别，请重命名后重试' : '文件无法读取'
      const error = new BizError({ code, where: SCAN, tips, level: EErrorLevel.Level1 })
      this.fail({ key: path, size: 0, mtimeMs: 0, ctimeMs: 0, birthtimeMs: 0 }, error)
    }
    for (const key of before) this.failed.delete(key)
    // What an earlier start had begun and is no longer here.
    for (const [key, begun] of this.begun) {
      if (this.has(key)) continue
      if (this.forgetBegun(key)) void this.rows.remove(begun['id'])
      this.owner.ended(key, 'gone')
    }
    this.owner.changed()
  }

  /** False when it may come back with another content, which nobody else would know. */
  forgetBegun(key: string): boolean {
    const { op, initFinish, interrupted, createTime } = this.begun.get(key) ?? {}
    const isOld = createTime && Date.now() - createTime > REMEMBERED_MS
    // Of what was announced something may have arrived, and it would look the same to the service.
    if (!isOld && (op === 'touch' || initFinish || interrupted)) return false
    return this.begun.delete(key)
  }

  /** It was there, but its folder or the file itself could not be looked at: only another look can mend that. */
  isUnreadable(key: string): boolean {
    return this.failed.get(key)?.error.where === SCAN
  }

  /** Files, or folders with all that was in them. */
  lose(paths: readonly string[], active: Iterable<string>): void {
    const folders = new Set(paths.filter(path => !this.has(path)))
    for (const path of paths) this.forget(path)
    if (folders.size > 0) {
      for (const key of [...active, ...this.unfinished()]) if (isBelow(key, folders)) this.forget(key)
    }
    this.owner.changed()
  }

  /** It is gone here; what the drive has of it stays. */
  forget(key: string): void {
    if (this.owner.task(key)) this.owner.stopTask(key)
    for (const files of [this.pending, this.restless, this.held, this.failed]) files.delete(key)
  }

  fail(file: FoundFile, error: BizError): void {
    this.failed.set(file.key, { ...file, error: toTaskError(error), time: Date.now() })
    this.owner.ended(file.key, 'failed')
  }

  /** Off the list until it changes. */
  dismiss(key: string): void {
    const file = this.failed.get(key) ?? this.takeOne(key)
    if (!file) return
    this.failed.delete(key)
    this.dismissed.set(key, file.mtimeMs)
    this.owner.changed()
  }

  /** Failed ones wait for another try. True when some need another look first. */
  retry(keys: readonly string[]): boolean {
    const files: FoundFile[] = []
    let needLook = false
    for (const key of keys) {
      const failed = this.failed.get(key)
      if (!failed) continue
      this.failed.delete(key)
      const { error, time: _time, ...file } = failed
      if (error.where === SCAN) needLook = true
      else files.push(file)
    }
    // It may be refused again before it is tried.
    this.accept(files)
    return needLook
  }

  /** A run begins. */
  releaseHeld(): void {
    this.isBetweenRuns = false
    for (const file of this.held.values()) this.pending.set(file)
    this.held.clear()
  }

  /** Out of its turn. */
  takeOne(key: string): FoundFile | undefined {
    const file = this.pending.get(key) ?? this.held.get(key)
    for (const files of [this.pending, this.held]) files.delete(key)
    return file
  }

  /** Nothing waits and nothing has failed; what is in the drive stays known. */
  clear(): void {
    for (const files of [this.pending, this.restless, this.held, this.failed]) files.clear()
  }

  get waiting(): number {
    return this.pending.size + this.restless.size
  }

  /** What waits and what has failed. */
  private unfinished(): string[] {
    const files = [this.pending, this.restless, this.held, this.failed]
    return files.flatMap(files => Array.from(files.values(), ({ key }) => key))
  }

  private has(key: string): boolean {
    return (
      this.known.has(key) ||
      this.pending.get(key) !== undefined ||
      this.held.has(key) ||
      this.failed.has(key) ||
      this.restless.has(key) ||
      this.owner.task(key) !== undefined
    )
  }
}

/**
 * Encrypted containers, for one, are written to without a new time. A release that is rolled back by renaming folders
 * brings files that were touched earlier.
 */
export function wasTouched(
  known: Pick<KnownFile, 'ctimeMs' | 'isVague' | 'ino'> | undefined,
  { ctimeMs, ino }: Pick<FoundFile, 'ctimeMs' | 'ino'>,
): boolean {
  if (!known) return false
  // Many files are made within the same moment.
  if (known.ino && ino && known.ino !== ino) return true
  if (!known.ctimeMs || !ctimeMs) return false
  return ctimeMs > known.ctimeMs + 1 || (!known.isVague && ctimeMs < known.ctimeMs - 1)
}

/** The service is asked about it once it is found here again. */
function toDoubted({ id, size, mtimeMs, ctimeMs, isVague, ino }: KnownFile): TaskSource {
  return { id, op: 'change', size, mtimeMs, ctimeMs, isVague, ino }
}

export function isSame(
  file: { readonly size: number; readonly mtimeMs: number } | undefined,
  size: number,
  mtimeMs: number,
): boolean {
  // Some disks and tools cut the fractions of a millisecond off.
  return file !== undefined && file.size === size && Math.abs(file.mtimeMs - mtimeMs) <= 1
}
