import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { BackupFolder, BackupNotice, EBackupDetailTab } from '#shared/backup/commands.ts'
import type { ExtFilter } from '#shared/backup/file-types.ts'
import { takesNothing } from '#shared/backup/file-types.ts'
import { BACKUP_DIR_CAPACITY_CODE, type EBackupType } from '#shared/backup/kinds.ts'
import { type BackupOptimize, EBackupMode } from '#shared/backup/preference.ts'
import type { SniffedStatus } from '#shared/backup/sniffed.ts'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import { BizError, EErrorLevel } from '#shared/errors/biz-error.ts'
import { normalizePath } from '#shared/paths.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import type { FolderRules, Folders, Followed } from '../../folders/index.ts'
import { BaseTask, type TaskSource } from '../base-task.ts'
import type { TaskContext } from '../file-task.ts'
import { TaskQueue } from '../task-queue.ts'
import type { BackupPlace, Verdict } from './backup-api.ts'
import { BackupFileTask, type BackupOwner, type Interruption } from './backup-file-task.ts'
import { BackupFiles } from './backup-files.ts'
import type { BackupRows } from './backup-rows.ts'
import { FileLedger } from './file-ledger.ts'
import { type Counts, FolderNotices } from './folder-notices.ts'
import type { FoundFile } from './pending-files.ts'
import { toFileRow, toFolderRow } from './row-formats.ts'
import { BackupSchedule } from './schedule.ts'
import { problem, Setbacks } from './setbacks.ts'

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

const SAVE_EVERY_MS = 1000
const FIRST_WAIT_MS = 1000
const MOST_WAIT_MS = 5000

/** Keeps the drive's copy of one local folder at what the folder holds. */
export class BackupDirTask extends BaseTask implements BackupOwner {
  readonly backupType: EBackupType
  place: BackupPlace
  dirFid: string
  private setting: FolderSetting
  private readonly host: BackupHost

  /** What is at work, by its place in the folder. */
  protected readonly active = new Map<string, BackupFileTask>()
  protected readonly ledger: FileLedger
  private readonly files: BackupFiles
  private readonly q = new TaskQueue({ maxInitQueue: 8, maxRunningQueue: 3 })

  private followed: Followed | undefined
  private schedule: BackupSchedule | undefined
  private isLoaded = false
  private isScanned = false
  private isPresent = true
  private isOpen = true
  private isPaused = false
  private capacityLimit = false
  /** The service knows where it lies. */
  private isAnnounced = true
  private isClosed = false
  private stepPlanned = false

  private readonly setbacks = new Setbacks({
    retry: () => this.planStep(),
    tell: error => this.host.tellTrouble(this, error),
  })
  private readonly notices = new FolderNotices(
    counts => this.tellNotice(counts),
    () => this.status === ETaskStatus.FINISH,
  )
  private doneInRun = 0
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
    const ledger = new FileLedger(host.rows, {
      task: key => this.active.get(key),
      stopTask: key => this.stop(this.active.get(key)!),
      ended: (key, outcome) => this.ended(key, outcome),
      changed: () => this.touch(),
    })
    const { pending, restless, held, failed, known } = ledger
    const { active } = this
    this.files = new BackupFiles(this.id, () => this.root, {
      active,
      waiting: [restless, pending, held],
      failed,
      known,
    })
    this.ledger = ledger
  }

  /** Where its files lie for the user. */
  get root(): string {
    return this.path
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
        await this.ledger.load(this.id)
        this.isLoaded = true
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

  /** Anew whenever the rules or the path have changed. */
  private follow(): void {
    this.followed?.close()
    this.followed = undefined
    this.isScanned = false
    this.isPresent = true
    const { enable, extFilter, rules } = this.setting
    if (takesNothing(extFilter)) this.isScanned = true
    else if (enable && !this.capacityLimit) {
      this.setStatus(ETaskStatus.READY)
      this.followed = this.host.folders.follow(this.path, rules, {
        files: (files, live) => this.ledger.find(files, live),
        gone: paths => this.ledger.lose(paths, this.active.keys()),
        scanning: () => this.ledger.beginScan(),
        scanned: unreadable => {
          this.isScanned = true
          this.ledger.endScan(unreadable)
        },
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

  private planStep(): void {
    if (this.stepPlanned) return
    this.stepPlanned = true
    setImmediate(() => {
      this.stepPlanned = false
      this.step()
    })
  }

  private step(): void {
    if (this.isClosed || !this.isLoaded || !this.isAnnounced || this.setbacks.isWaiting) return
    const mayTakeMore = this.isOpen && !this.isPaused && !this.obstacle()
    let free = this.q.update()
    // A full drive is tried with one file.
    if (this.setbacks.isProbing) free = this.active.size > 0 ? 0 : 1
    for (; free > 0; free--) {
      const task = this.q.shift() ?? (mayTakeMore ? this.takeNext() : undefined)
      if (!task) break
      this.q.initTask(task)
    }
  }

  private takeNext(): BackupFileTask | undefined {
    const file = this.ledger.pending.take()
    return file && this.adopt(file)
  }

  private adopt(file: FoundFile): BackupFileTask {
    const { key, size, mtimeMs } = file
    const begun = this.ledger.begun.get(key)
    this.ledger.begun.delete(key)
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
      this.ledger.known.set(key, { id, size, mtimeMs, fid, finishTime })
      this.doneInRun++
      this.notices.finished++
      this.setbacks.end()
      void this.host.rows.put(toFileRow(task, this))
      task.destroy()
      this.ended(key, 'done')
    } else if (status === ETaskStatus.ERROR) {
      this.active.delete(key)
      this.ledger.begun.set(key, task.serialize())
      this.ledger.fail(fileOf(task), task.errorInfo!)
      task.destroy()
    }
    this.touch()
    this.planStep()
  }

  protected ended(_key: string, outcome: 'done' | 'failed' | 'gone'): void {
    if (outcome === 'failed') this.notices.failed++
  }

  /** It waits again, and goes on from where it is. */
  private stop(task: BackupFileTask): void {
    const { relativePath: key } = task
    this.active.delete(key)
    task.pause()
    this.ledger.begun.set(key, task.serialize())
    if (task.initFinish) void this.host.rows.put(toFileRow(task, this))
    task.destroy()
  }

  /** Nothing is at work any more. What the user has paused himself stays so. */
  private release(): void {
    for (const task of [...this.active.values()]) {
      if (task.status === ETaskStatus.PAUSE) continue
      this.stop(task)
      this.ledger.pending.set(fileOf(task))
    }
    this.q.cleanUp()
  }

  private dropAll(): void {
    this.release()
    for (const task of [...this.active.values()]) this.stop(task)
    this.ledger.clear()
  }

  putBack(task: BackupFileTask, why: Interruption, error: BizError): void {
    const { relativePath: key } = task
    if (this.active.get(key) !== task) return
    this.stop(task)
    if (why === 'gone') {
      this.ledger.begun.delete(key)
      this.ended(key, 'gone')
    } else if (why === 'changed') void this.lookAgain(key)
    else this.ledger.pending.set(fileOf(task))
    if (why === 'afresh') this.ledger.begun.set(key, { id: task.id, op: task.op })
    if (why === 'network') this.setbacks.noAnswer(error)
    else if (why === 'space') {
      this.setbacks.noSpace()
      this.release()
    } else if (why === 'forgotten' && this.isAnnounced) void this.announce()
    this.touch()
    this.planStep()
  }

  private async lookAgain(key: string): Promise<void> {
    try {
      const { size, mtimeMs, birthtimeMs } = await stat(join(this.path, key))
      this.ledger.restless.add({ key, size, mtimeMs, birthtimeMs })
      this.touch()
    } catch {
      this.ledger.forget(key)
    }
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
    if (this.ledger.retryFailed()) this.followed?.scan()
    this.goOn()
  }

  private goOn(): void {
    this.isPaused = false
    this.doneInRun = 0
    this.setbacks.forget()
    for (const task of [...this.active.values()]) {
      if (task.status !== ETaskStatus.PAUSE) continue
      this.stop(task)
      this.ledger.pending.set(fileOf(task))
    }
    this.ledger.releaseHeld()
    this.touch()
    this.planStep()
  }

  pauseOne(key: string): void {
    const waiting = this.ledger.takeOne(key)
    const task = this.active.get(key) ?? (waiting && this.adopt(waiting))
    task?.pause()
    this.touch()
  }

  resumeOne(key: string): void {
    const live = this.active.get(key)
    // What is at work would begin anew.
    if (live && live.status !== ETaskStatus.PAUSE) return
    if (this.ledger.isUnreadable(key)) {
      this.followed?.scan()
      return
    }
    const waiting = this.ledger.takeOne(key)
    const task = live ?? (waiting && this.adopt(waiting))
    if (!task) return
    task.resume()
    this.q.queueTask(task)
    this.touch()
    this.planStep()
  }

  /** Off the list until it changes. */
  removeOne(key: string): void {
    this.ledger.dismiss(key)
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
    this.setbacks.end()
    this.notices.close()
    const tasks = [...this.active.values()]
    this.release()
    this.ledger.restless.clear()
    await Promise.all(tasks.map(task => task.whenClosed()))
  }

  private touch(): void {
    if (!this.needUpdate) this.needUpdate = true
    if (this.ledger.pending.size > 0) this.planStep()
  }

  /** What keeps the whole folder from being backed up. */
  private trouble(): BizError | undefined {
    return this.obstacle() ?? this.setbacks.error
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
    const waits = this.ledger.waiting
    const paused = [...this.active.values()].filter(({ status }) => status === ETaskStatus.PAUSE).length
    const working = this.active.size - paused
    const total = this.doneInRun + this.active.size + waits
    this.setProgress(total > 0 ? Math.floor((10_000 * this.doneInRun) / total) / 100 : this.progress)
    const next = trouble ?? this.nextStatus(working, paused, waits)
    if (next instanceof BizError) {
      if (this.status !== ETaskStatus.ERROR || this.errorInfo?.code !== next.code) this.errorTask(next)
      if (!trouble) this.notices.restWithFailures()
    } else if (next === ETaskStatus.FINISH) {
      if (this.status !== ETaskStatus.FINISH) {
        this.updateTime = Date.now()
        this.finishTask()
      }
      this.setbacks.forget()
      this.notices.restWhole()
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
    if (this.setting.backupMode === EBackupMode.INTERVAL_UPDATE) this.ledger.isBetweenRuns = true
    if (paused + this.ledger.held.size > 0) return ETaskStatus.PAUSE
    this.doneInRun = 0
    if (this.ledger.failed.size === 0) return ETaskStatus.FINISH
    const where = `taskType:${this.taskType};errorNum:${this.ledger.failed.size}`
    return new BizError({ code: 'TASK:DIR:ERROR', where, tips: '任务异常', level: EErrorLevel.Level1 })
  }

  private tellNotice(counts: Counts): void {
    const { id, name, path, fid, backupType } = this
    const speed = Math.max(this.instSpeed, this.avgSpeed)
    this.host.tellNotice({ id, name, path, fid, backupType, speed, ...counts })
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

  /** For lists of other views; nothing for a file that waits. */
  fileStatus(key: string): { readonly status: SniffedStatus; readonly fid?: string } | undefined {
    const known = this.ledger.known.get(key)
    if (known) return { status: 'finish', fid: known.fid }
    if (this.ledger.failed.has(key)) return { status: 'error' }
    return this.active.has(key) ? { status: 'running' } : undefined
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
    const waits = this.ledger.waiting + this.ledger.held.size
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

const fileOf = ({ relativePath: key, size, mtimeMs, birthtimeMs }: BackupFileTask): FoundFile => {
  return { key, size, mtimeMs, birthtimeMs }
}

const rootTrouble = () => problem('ENOENT:DIR', '本地文件夹被移除')
