import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { BackupFolder, BackupNotice, EBackupDetailTab } from '#shared/backup/commands.ts'
import type { ExtFilter } from '#shared/backup/file-types.ts'
import { takesNothing } from '#shared/backup/file-types.ts'
import { BACKUP_DIR_CAPACITY_CODE, type EBackupType } from '#shared/backup/kinds.ts'
import { type BackupOptimize, EBackupMode } from '#shared/backup/preference.ts'
import { ETaskNodeType, ETaskStatus, ETaskType, EUploadErrorCode } from '#shared/enumeration.ts'
import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'
import { normalizePath } from '#shared/paths.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import type { FolderRules, Folders, Followed, FoundFiles, Unreadable } from '../../folders/index.ts'
import { BaseTask, type TaskSource, toTaskError } from '../base-task.ts'
import type { TaskContext } from '../file-task.ts'
import { TaskQueue } from '../task-queue.ts'
import type { BackupPlace, Verdict } from './backup-api.ts'
import { BackupFileTask, type BackupOwner, type Interruption } from './backup-file-task.ts'
import { BackupFiles, type FailedFile, type KnownFile } from './backup-files.ts'
import type { BackupRows } from './backup-rows.ts'
import { type FoundFile, RawTaskMap, RestlessFiles } from './pending-files.ts'
import { fromRow, KNOWN_COLUMNS, toFileRow, toFolderRow } from './row-formats.ts'
import { BackupSchedule } from './schedule.ts'

/** What the user has set for this kind of folder. */
export interface FolderSetting {
  readonly enable: boolean
  readonly extFilter: ExtFilter
  readonly rules: FolderRules
  readonly backupMode: EBackupMode
  readonly backupOptimize: BackupOptimize
}

/** What all folders share. */
export interface BackupHost {
  readonly context: TaskContext
  readonly rows: BackupRows
  readonly folders: Folders
  readonly fileLimitTip: string
  readonly highLoad: boolean
  /** Resolves once the service knows where the folder lies; false when it was given up. */
  announce(folder: BackupDirTask): Promise<boolean>
  waitForTurn: BackupOwner['waitForTurn']
  tellNotice(notice: BackupNotice): void
  tellTrouble(folder: BackupDirTask, error: BizError): void
}

const NOTICE_EVERY_MS = 600_000
const SAVE_EVERY_MS = 1000
const FIRST_WAIT_MS = 1000
const MOST_WAIT_MS = 5000
const SPACE_WAIT_MS = 60_000
const MOST_SPACE_WAIT_MS = 600_000
/** A short break of the network is nobody's business. */
const QUIET_TRIES = 2

const problem = (code: string, tips: string) => new BizError({ code, tips, level: EErrorLevel.Level1 })

/** Keeps the drive's copy of one local folder at what the folder holds. */
export class BackupDirTask extends BaseTask implements BackupOwner {
  readonly backupType: EBackupType
  place: BackupPlace
  dirFid: string
  private setting: FolderSetting
  private readonly host: BackupHost

  private readonly known = new Map<string, KnownFile>()
  private readonly active = new Map<string, BackupFileTask>()
  private readonly failed = new Map<string, FailedFile>()
  private readonly pending = new RawTaskMap()
  private readonly restless = new RestlessFiles(files => this.accept(files))
  /** Found between two runs of a mode that has runs. */
  private readonly held = new Map<string, FoundFile>()
  /** From where a file goes on: a row of an earlier start, or what was paused. */
  private readonly begun = new Map<string, TaskSource>()
  /** The user doesn't want to hear of them until they change. */
  private readonly dismissed = new Map<string, number>()
  /** Paths that are another file's to the service, which knows "a." as "a". */
  private readonly aliases = new Map<string, string>()
  private readonly remoteDirs = new Map<string, string>()
  private readonly files: BackupFiles
  private readonly q = new TaskQueue({ maxInitQueue: 8, maxRunningQueue: 3 })

  private followed: Followed | undefined
  private schedule: BackupSchedule | undefined
  private isLoaded = false
  private isScanned = false
  private isPresent = true
  private unseen: Set<string> | undefined
  private isOpen = true
  private isRun = true
  private isPaused = false
  private capacityLimit = false
  /** The service knows where it lies. */
  private isAnnounced = true
  private isClosed = false
  private stepPlanned = false

  private networkTimer: ReturnType<typeof setTimeout> | undefined
  private networkTries = 0
  private space: { error: BizError; wait: number; probe: boolean } | undefined
  private spaceTimer: ReturnType<typeof setTimeout> | undefined

  private doneInRun = 0
  private unannounced = 0
  private newErrors = 0
  private noticedAt = 0
  private noticeTimer: ReturnType<typeof setTimeout> | undefined
  private savedAt = 0

  constructor(record: TaskSource, setting: FolderSetting, host: BackupHost) {
    super(record, host.context.reports)
    this.host = host
    this.setting = setting
    this.nodeType = ETaskNodeType.DIR
    this.taskType = ETaskType.BACKUP
    this.backupType = record['backupType']
    this.place = record['place']
    this.dirFid = record['dirFid'] || ''
    const { active, pending, restless, held, failed, known } = this
    const waiting = [restless, pending, held]
    this.files = new BackupFiles(this.id, () => this.path, { active, waiting, failed, known })
  }

  get fileLimitTip(): string {
    return this.host.fileLimitTip
  }

  /** Takes up what earlier starts have left, then looks for files. */
  async init(): Promise<void> {
    this.setStatus(ETaskStatus.INIT)
    for (
      let wait = FIRST_WAIT_MS;
      !this.isLoaded && !this.isClosed;
      wait = Math.min(2 * wait, MOST_WAIT_MS)
    ) {
      try {
        await this.load()
      } catch (error) {
        // An empty list would send every file a second time.
        console.error('[backup] the rows of a folder can not be read', error)
        await new Promise(resolve => setTimeout(resolve, wait))
      }
    }
    if (this.isClosed) return
    this.startSchedule()
    this.follow()
    if (normalizePath(this.path) !== this.place.remotePath) void this.announce()
  }

  async running(): Promise<void> {}

  private async load(): Promise<void> {
    const { rows } = this.host
    const finished = { pid: this.id, status: ETaskStatus.FINISH }
    const [done, begun] = await Promise.all([rows.find(finished, KNOWN_COLUMNS), rows.unfinished(this.id)])
    done.sort((one, other) => one['finishTime'] - other['finishTime'])
    for (const { id, relativePath, size, mtimeMs, fid, finishTime } of done) {
      this.known.set(relativePath, { id, size, mtimeMs, fid, finishTime })
      this.claim(relativePath)
    }
    for (const row of begun) {
      const record = fromRow(row)
      this.begun.set(record['relativePath'], record)
    }
    this.files.forgetOrder()
    this.isLoaded = true
  }

  /** Anew whenever the rules or the path have changed. */
  private follow(): void {
    this.followed?.close()
    this.followed = undefined
    this.isScanned = false
    this.isPresent = true
    this.unseen = undefined
    const { enable, extFilter, rules } = this.setting
    if (takesNothing(extFilter)) this.isScanned = true
    else if (enable && !this.capacityLimit) {
      this.setStatus(ETaskStatus.READY)
      this.followed = this.host.folders.follow(this.path, rules, {
        files: (files, live) => this.find(files, live),
        gone: paths => this.lose(paths),
        scanning: () => {
          const waiting = [this.pending, this.restless, this.held].flatMap(files =>
            [...files.values()].map(({ key }) => key),
          )
          this.unseen = new Set([...this.failed.keys(), ...waiting])
        },
        scanned: unreadable => this.endScan(unreadable),
        root: present => {
          if (!present && this.isScanned) this.host.tellTrouble(this, rootTrouble())
          if (!present) this.dropAll()
          this.isPresent = present
          this.isScanned = false
          this.touch()
        },
      })
    }
    this.touch()
  }

  private startSchedule(): void {
    this.schedule?.close()
    const { backupMode, backupOptimize } = this.setting
    this.isOpen = false
    this.schedule = new BackupSchedule(backupMode, backupOptimize, this.host.highLoad, {
      start: () => {
        this.isOpen = true
        this.goOn()
      },
      stop: () => {
        this.isOpen = false
        this.release()
        this.touch()
      },
    })
  }

  setHighLoad(highLoad: boolean): void {
    this.schedule?.setHighLoad(highLoad)
  }

  /** Running backups follow at once. `path`: the folder lies elsewhere now. */
  updateOptions(setting: FolderSetting, path: string | undefined): void {
    const before = this.setting
    this.setting = setting
    const isElsewhere = path !== undefined && path !== this.path
    if (isElsewhere) this.path = path
    if (!this.isLoaded) return
    const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)
    const isOther = !isSame([before.enable, before.rules], [setting.enable, setting.rules])
    if (isOther || isElsewhere) {
      this.dropAll()
      this.follow()
      if (isElsewhere) void this.announce()
    }
    const timing = ({ backupMode, backupOptimize }: FolderSetting) => [backupMode, backupOptimize]
    if (!isSame(timing(before), timing(setting))) this.startSchedule()
    this.touch()
  }

  private async announce(): Promise<void> {
    this.isAnnounced = false
    if (!(await this.host.announce(this))) return
    this.isAnnounced = true
    this.planStep()
  }

  setCapacityLimit(isReached: boolean): void {
    if (isReached === this.capacityLimit) return
    this.capacityLimit = isReached
    if (isReached) this.dropAll()
    if (this.isLoaded) this.follow()
  }

  private find({ paths, sizes, mtimes, birthtimes }: FoundFiles, live: boolean): void {
    const now = Date.now()
    const found: FoundFile[] = []
    for (let at = 0; at < paths.length; at++) {
      const key = paths[at]!
      const size = sizes[at]!
      const mtimeMs = mtimes[at]!
      this.unseen?.delete(key)
      if (isSame(this.known.get(key), size, mtimeMs) || this.dismissed.get(key) === mtimeMs) continue
      const file = { key, size, mtimeMs, birthtimeMs: birthtimes[at]! }
      // Somebody may still be writing it.
      if (live || Math.abs(now - mtimeMs) < 2000) this.restless.add(file)
      else found.push(file)
    }
    this.accept(found)
  }

  /** They are as they are for a while, so they may go up. */
  private accept(files: readonly FoundFile[]): void {
    const waiting = this.isRun ? this.pending : this.held
    for (const file of files) {
      const { key, size, mtimeMs } = file
      const known = this.known.get(key)
      const task = this.active.get(key)
      if (isSame(known, size, mtimeMs) || isSame(task, size, mtimeMs)) continue
      if (isSame(this.failed.get(key), size, mtimeMs)) continue
      if (known) {
        // Its row becomes that of the new version.
        this.begun.set(key, { id: known.id, op: 'change' })
        this.known.delete(key)
        this.files.forgetOrder()
      }
      if (task) this.stop(task)
      this.failed.delete(key)
      this.held.delete(key)
      this.pending.delete(key)
      if (!this.claim(key)) this.fail(file, problem('NAME_TAKEN', '网盘中已有同名文件夹的文件'))
      else if (waiting === this.held) this.held.set(key, file)
      else this.pending.set(file)
    }
    this.touch()
  }

  /** Whether the service would take this path for no other file's. */
  private claim(key: string): boolean {
    const end = key.lastIndexOf('/')
    if (end < 0) return true
    const dir = key.slice(0, end)
    let remote = this.remoteDirs.get(dir)
    if (remote === undefined) {
      remote = normalizePath(dir)
      this.remoteDirs.set(dir, remote)
    }
    if (remote === dir && this.aliases.size === 0) return true
    const path = `${remote}${key.slice(end)}`
    const owner = this.aliases.get(path) ?? (this.has(path) ? path : undefined)
    if (owner !== undefined && owner !== key) return false
    if (remote !== dir) this.aliases.set(path, key)
    return true
  }

  private has(key: string): boolean {
    return (
      this.known.has(key) || this.active.has(key) || this.held.has(key) || this.pending.get(key) !== undefined
    )
  }

  private endScan(unreadable: readonly Unreadable[]): void {
    for (const key of this.unseen ?? []) this.forget(key)
    this.unseen = undefined
    const before = new Set(this.failed.keys().filter(key => this.failed.get(key)!.error.where === 'scan'))
    for (const { path, code } of unreadable) {
      if (before.delete(path) || this.dismissed.has(path)) continue
      const error = new BizError({ code, where: 'scan', tips: '文件无法读取', level: EErrorLevel.Level1 })
      this.fail({ key: path, size: 0, mtimeMs: 0, birthtimeMs: 0 }, error)
    }
    for (const key of before) this.failed.delete(key)
    this.isScanned = true
    // What an earlier start had begun and is no longer here.
    for (const [key, { id }] of this.begun) {
      if (this.has(key) || this.failed.has(key) || this.restless.has(key)) continue
      this.begun.delete(key)
      void this.host.rows.remove(id)
    }
    this.touch()
  }

  /** Files, or folders with all that was in them. */
  private lose(paths: readonly string[]): void {
    for (const path of paths) {
      this.forget(path)
      const below = `${path}/`
      for (const files of [this.active, this.failed, this.held]) {
        for (const key of files.keys()) if (key.startsWith(below)) this.forget(key)
      }
      for (const files of [this.pending, this.restless]) {
        for (const { key } of [...files.values()]) if (key.startsWith(below)) this.forget(key)
      }
    }
    this.touch()
  }

  /** It is gone here; what the drive has of it stays. */
  private forget(key: string): void {
    const task = this.active.get(key)
    if (task) this.stop(task)
    this.pending.delete(key)
    this.restless.delete(key)
    this.held.delete(key)
    this.failed.delete(key)
  }

  private planStep(): void {
    if (this.stepPlanned) return
    this.stepPlanned = true
    setImmediate(() => {
      this.stepPlanned = false
      this.step()
    })
  }

  private step(): void {
    if (this.isClosed || !this.isLoaded || !this.isAnnounced || this.networkTimer) return
    if (this.space && !this.space.probe) return
    const mayTakeMore = this.isOpen && !this.isPaused && !this.obstacle()
    let free = this.q.update()
    // A full drive is tried with one file.
    if (this.space) free = this.active.size > 0 ? 0 : 1
    for (; free > 0; free--) {
      const task = this.q.shift() ?? (mayTakeMore ? this.takeNext() : undefined)
      if (!task) break
      this.q.initTask(task)
    }
  }

  private takeNext(): BackupFileTask | undefined {
    const file = this.pending.take()
    return file && this.adopt(file)
  }

  private adopt(file: FoundFile): BackupFileTask {
    const { key, size, mtimeMs } = file
    const begun = this.begun.get(key)
    this.begun.delete(key)
    const isContinued = begun && begun['size'] === size && Math.abs(begun['mtimeMs'] - mtimeMs) <= 1
    const source: TaskSource = isContinued ? begun : { id: begun?.['id'], op: begun?.['op'] }
    const about = {
      ...file,
      pid: this.id,
      name: basename(key),
      path: join(this.path, key),
      relativePath: key,
    }
    const { logParams } = this
    const record = { ...source, ...about, logParams, status: ETaskStatus.NEW, createTime: 0 }
    const task = new BackupFileTask(record, this.host.context, this)
    this.active.set(key, task)
    task.on('update', () => this.touch())
    task.on('stage', () => this.followChild(task))
    return task
  }

  private followChild(task: BackupFileTask): void {
    const { relativePath: key, size, mtimeMs, status } = task
    if (this.active.get(key) !== task) return
    if (status === ETaskStatus.FINISH) {
      const { id, fid, finishTime } = task
      this.active.delete(key)
      this.known.set(key, { id, size, mtimeMs, fid, finishTime })
      this.files.forgetOrder()
      this.doneInRun++
      this.unannounced++
      this.networkTries = 0
      this.space = undefined
      void this.host.rows.put(toFileRow(task, this))
      task.destroy()
    } else if (status === ETaskStatus.ERROR) {
      this.active.delete(key)
      this.begun.set(key, task.serialize())
      this.fail(fileOf(task), task.errorInfo!)
      task.destroy()
    }
    this.touch()
    this.planStep()
  }

  private fail(file: FoundFile, error: BizError): void {
    this.failed.set(file.key, { ...file, error: toTaskError(error), time: Date.now() })
    this.newErrors++
  }

  /** It waits again, and goes on from where it is. */
  private stop(task: BackupFileTask): void {
    const { relativePath: key } = task
    this.active.delete(key)
    task.pause()
    const record = task.serialize()
    this.begun.set(key, record)
    if (task.initFinish) void this.host.rows.put(toFileRow(task, this))
    task.destroy()
  }

  /** Nothing is at work any more. What the user has paused himself stays so. */
  private release(): void {
    for (const task of [...this.active.values()]) {
      if (task.status === ETaskStatus.PAUSE) continue
      this.stop(task)
      this.pending.set(fileOf(task))
    }
    this.q.cleanUp()
  }

  private dropAll(): void {
    this.release()
    for (const task of [...this.active.values()]) this.stop(task)
    for (const files of [this.pending, this.restless, this.held, this.failed]) files.clear()
  }

  putBack(task: BackupFileTask, why: Interruption, error: BizError): void {
    const { relativePath: key } = task
    if (this.active.get(key) !== task) return
    this.stop(task)
    if (why === 'gone') this.begun.delete(key)
    else if (why === 'changed') void this.lookAgain(key)
    else this.pending.set(fileOf(task))
    if (why === 'afresh') this.begun.set(key, { id: task.id, op: task.op })
    if (why === 'network') this.waitForNetwork(error)
    else if (why === 'space') this.waitForSpace(error)
    else if (why === 'forgotten' && this.isAnnounced) void this.announce()
    this.touch()
    this.planStep()
  }

  private async lookAgain(key: string): Promise<void> {
    try {
      const { size, mtimeMs, birthtimeMs } = await stat(join(this.path, key))
      this.restless.add({ key, size, mtimeMs, birthtimeMs })
      this.touch()
    } catch {
      this.forget(key)
    }
  }

  private waitForNetwork(error: BizError): void {
    if (this.networkTimer) return
    const wait = Math.min(FIRST_WAIT_MS * 2 ** this.networkTries, MOST_WAIT_MS)
    this.networkTries++
    console.log('[backup] no answer, next try in', wait, error.code, error.message)
    if (this.networkTries === QUIET_TRIES + 1) this.host.tellTrouble(this, networkTrouble())
    this.networkTimer = setTimeout(() => {
      this.networkTimer = undefined
      this.planStep()
    }, wait)
  }

  /** All others would be refused, too. Now and then one of them tries. */
  private waitForSpace(error: BizError): void {
    const wait = this.space ? Math.min(2 * this.space.wait, MOST_SPACE_WAIT_MS) : SPACE_WAIT_MS
    if (!this.space) this.host.tellTrouble(this, spaceTrouble())
    this.space = { error, wait, probe: false }
    this.release()
    clearTimeout(this.spaceTimer)
    this.spaceTimer = setTimeout(() => {
      if (this.space) this.space.probe = true
      this.planStep()
    }, wait)
  }

  learnFolders({ dirFid, deviceFid }: Verdict): void {
    if (dirFid && dirFid !== this.place.fid) {
      this.place = { ...this.place, fid: dirFid }
      this.fid = dirFid
      this.touch()
    }
    if (deviceFid) this.dirFid = deviceFid
  }

  async saveFile(task: BackupFileTask): Promise<void> {
    await this.host.rows.put(toFileRow(task, this))
  }

  waitForTurn(signal: AbortSignal): Promise<() => void> {
    return this.host.waitForTurn(signal)
  }

  pause(): void {
    this.isPaused = true
    this.release()
    this.touch()
  }

  /** The user wants it now: whatever has stopped it is tried again. */
  resume(): void {
    this.isOpen = true
    const failed = [...this.failed.values()]
    this.failed.clear()
    this.goOn()
    for (const { error, time: _time, ...file } of failed) if (error.where !== 'scan') this.pending.set(file)
    if (failed.some(({ error }) => error.where === 'scan')) this.followed?.scan()
  }

  private goOn(): void {
    this.isPaused = false
    this.isRun = true
    this.doneInRun = 0
    clearTimeout(this.networkTimer)
    clearTimeout(this.spaceTimer)
    this.networkTimer = undefined
    this.networkTries = 0
    this.space = undefined
    for (const task of [...this.active.values()]) {
      if (task.status !== ETaskStatus.PAUSE) continue
      this.stop(task)
      this.pending.set(fileOf(task))
    }
    for (const file of this.held.values()) this.pending.set(file)
    this.held.clear()
    this.touch()
    this.planStep()
  }

  pauseOne(key: string): void {
    const waiting = this.takeWaiting(key)
    const task = this.active.get(key) ?? (waiting && this.adopt(waiting))
    task?.pause()
    this.touch()
  }

  resumeOne(key: string): void {
    const live = this.active.get(key)
    // What is at work would begin anew.
    if (live && live.status !== ETaskStatus.PAUSE) return
    const failed = this.failed.get(key)
    if (failed?.error.where === 'scan') {
      this.followed?.scan()
      return
    }
    this.failed.delete(key)
    const waiting = failed ?? this.takeWaiting(key)
    const task = live ?? (waiting && this.adopt(waiting))
    if (!task) return
    task.resume()
    this.q.queueTask(task)
    this.touch()
    this.planStep()
  }

  private takeWaiting(key: string): FoundFile | undefined {
    const file = this.pending.get(key) ?? this.held.get(key)
    this.pending.delete(key)
    this.held.delete(key)
    return file
  }

  /** Off the list until it changes. */
  removeOne(key: string): void {
    const file = this.failed.get(key)
    if (!file) return
    this.failed.delete(key)
    this.dismissed.set(key, file.mtimeMs)
    this.touch()
  }

  /** For good; what the drive has of it stays. */
  async remove(): Promise<void> {
    this.setStatus(ETaskStatus.CANCEL)
    await this.close()
    await this.host.rows.removeFolder(this.id)
  }

  /** Resolves when no file is open any more. */
  async close(): Promise<void> {
    this.isClosed = true
    this.followed?.close()
    this.schedule?.close()
    for (const timer of [this.networkTimer, this.spaceTimer, this.noticeTimer]) clearTimeout(timer)
    const tasks = [...this.active.values()]
    this.release()
    this.restless.clear()
    await Promise.all(tasks.map(task => task.whenClosed()))
  }

  private touch(): void {
    if (!this.needUpdate) this.needUpdate = true
    if (this.pending.size > 0) this.planStep()
  }

  /** What keeps the whole folder from being backed up. */
  private trouble(): BizError | undefined {
    const obstacle = this.obstacle()
    if (obstacle) return obstacle
    if (this.space) return spaceTrouble()
    return this.networkTries > QUIET_TRIES ? networkTrouble() : undefined
  }

  /** No file needs to be tried before it is gone. */
  private obstacle(): BizError | undefined {
    if (this.capacityLimit) return problem(BACKUP_DIR_CAPACITY_CODE, '备份失败，流量不足')
    if (!this.setting.enable) return problem('BACKUP:DIR:DISABLE', '本地备份配置未开启，请检查备份设置')
    return this.isPresent ? undefined : rootTrouble()
  }

  /** The folder's own status follows from those of its files. With every tick in which something has changed. */
  updateStatus(): void {
    if (this.status === ETaskStatus.CANCEL || !this.isLoaded) return
    const trouble = this.trouble()
    const waits = this.pending.size + this.restless.size
    const paused = [...this.active.values()].filter(({ status }) => status === ETaskStatus.PAUSE).length
    const working = this.active.size - paused
    const total = this.doneInRun + this.active.size + waits
    this.setProgress(total > 0 ? Math.floor((10_000 * this.doneInRun) / total) / 100 : this.progress)
    const next = trouble ?? this.nextStatus(working, paused, waits)
    if (next instanceof BizError) {
      if (this.status !== ETaskStatus.ERROR || this.errorInfo?.code !== next.code) this.errorTask(next)
      if (!trouble && this.newErrors > 0) this.notify()
    } else if (next === ETaskStatus.FINISH) {
      this.newErrors = 0
      if (this.status !== ETaskStatus.FINISH) {
        this.updateTime = Date.now()
        this.finishTask()
      }
      this.notifyLater()
    } else {
      this.errorInfo = undefined
      this.setStatus(next)
    }
  }

  private nextStatus(working: number, paused: number, waits: number): ETaskStatus | BizError {
    if (!this.isScanned && working + waits === 0) return ETaskStatus.READY
    if (working > 0) return ETaskStatus.RUNNING
    if (this.isPaused || (!this.isOpen && waits > 0)) return ETaskStatus.PAUSE
    if (waits > 0 || !this.isScanned) return ETaskStatus.RUNNING
    if (this.setting.backupMode === EBackupMode.INTERVAL_UPDATE) this.isRun = false
    if (paused + this.held.size > 0) return ETaskStatus.PAUSE
    this.doneInRun = 0
    if (this.failed.size === 0) return ETaskStatus.FINISH
    const where = `taskType:${this.taskType};errorNum:${this.failed.size}`
    return new BizError({ code: 'TASK:DIR:ERROR', where, tips: '任务异常', level: EErrorLevel.Level1 })
  }

  /** A program that saves every minute must not open a window each time. */
  private notifyLater(): void {
    if (this.unannounced === 0 || this.noticeTimer) return
    const wait = this.noticedAt + NOTICE_EVERY_MS - Date.now()
    if (this.noticedAt === 0 || wait <= 0) {
      this.notify()
      return
    }
    this.noticeTimer = setTimeout(() => {
      this.noticeTimer = undefined
      if (this.status === ETaskStatus.FINISH) this.notify()
    }, wait)
  }

  private notify(): void {
    const { id, name, path, fid, backupType, unannounced: finished, newErrors: failed } = this
    this.unannounced = 0
    this.newErrors = 0
    if (finished > 0) this.noticedAt = Date.now()
    const speed = Math.max(this.instSpeed, this.avgSpeed)
    this.host.tellNotice({ id, name, path, fid, backupType, finished, failed, speed })
  }

  /** With each tick while it is at work. */
  override calcSpeed(tick: { snippet: number; now?: number }): void {
    let speed = 0
    for (const task of this.active.values()) {
      if (task.status !== ETaskStatus.RUNNING) continue
      task.calcSpeed(tick)
      speed += task.instSpeed
    }
    this.costTime += tick.snippet
    this.instSpeed = speed
    const now = Date.now()
    if (now - this.savedAt < SAVE_EVERY_MS) return
    this.savedAt = now
    for (const task of this.active.values()) {
      if (task.bigFile && task.initFinish && task.needUpdate) void this.host.rows.put(toFileRow(task, this))
    }
  }

  isWorking(): boolean {
    return this.active.size > 0
  }

  children(tab: EBackupDetailTab, from: number, count: number): { total: number; tasks: TaskRecord[] } {
    return this.files.stretch(tab, from, count, this.standsStill())
  }

  private standsStill(): boolean {
    return this.isPaused || !this.isOpen || this.trouble() !== undefined
  }

  save(): void {
    void this.host.rows.put(toFolderRow(this))
  }

  toFolder(): BackupFolder {
    const waits = this.pending.size + this.restless.size + this.held.size
    return {
      ...this.toRecord(),
      backupType: this.backupType,
      backupMode: this.setting.backupMode,
      dirFid: this.dirFid,
      finishNum: this.doneInRun,
      totalNum: this.doneInRun + this.active.size + waits,
      waitingNum: waits + this.active.size,
      counts: this.files.counts(this.standsStill()),
    }
  }
}

function isSame(
  file: { readonly size: number; readonly mtimeMs: number } | undefined,
  size: number,
  mtimeMs: number,
): boolean {
  // Some disks and tools cut the fractions of a millisecond off.
  return file !== undefined && file.size === size && Math.abs(file.mtimeMs - mtimeMs) <= 1
}

const fileOf = ({ relativePath: key, size, mtimeMs, birthtimeMs }: BackupFileTask): FoundFile => {
  return { key, size, mtimeMs, birthtimeMs }
}

const rootTrouble = () => problem('ENOENT:DIR', '本地文件夹被移除')
const spaceTrouble = () => problem(String(EUploadErrorCode.NO_MORE_SPACE), '备份失败，空间不足')
const networkTrouble = () => problem('NET_ERROR', '网络异常，恢复后自动继续备份')
