import {
  type FSWatcher,
  lstatSync,
  readdirSync,
  readFileSync,
  realpathSync,
  type Stats,
  statfsSync,
  statSync,
  watch,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { LEADS_OUT, leadsOut } from '../leads-out.ts'
import { type FoundFiles, type FromFolders, NO_NAME, type Unreadable } from './messages.ts'
import { FileRules, type FolderRules } from './rules.ts'

/** Others get their turn, and the system's short list of changes is emptied. */
const STEP_MS = 10
const BATCH = 2000
/** Programs write a file in many steps. */
const GATHER_MS = 100
/** The system forgets changes when they come faster than they are read, and doesn't tell. */
const BURST = 2000
const CALM_MS = 2000
/** Where somebody writes all the time it never is calm. */
const RESTLESS_SCAN_MS = 60_000
const LOOK_MS = 10_000
const GONE_LOOK_MS = 1000
/** The computer slept, and nobody watched. */
const GAP_MS = 3 * LOOK_MS
const UNWATCHED_SCAN_MS = 600_000
/** The system tells nothing of what other computers write to a shared disk, and programs to mapped memory. */
const SCAN_MS = 3_600_000
/** What was written to mapped memory shows in a file's times alone, so these are read every now and then. */
const GLANCE_MS = 60_000
/** The part of the time that it may take. */
const GLANCE_SHARE = 1 / 500
/** A file's time may be a little older than the change. */
const GLANCE_MARGIN_MS = 10_000
const NO_LETTER = '\ufffd'
/**
 * Where a file keeps its number for life: ext, XFS, Btrfs, F2FS, memory, and layers of these. On memory cards and some
 * network shares it gets a new one each time.
 */
const NUMBERED_DISKS: readonly number[] = [
  ...[0xef53, 0x58465342, 0x9123683e, 0xf2f52010],
  ...[0x01021994, 0x794c7630],
]

type Tell = (message: DistributiveOmit<FromFolders, 'id'>) => void
type DistributiveOmit<Union, Key extends PropertyKey> = Union extends unknown ? Omit<Union, Key> : never

interface Waiting {
  readonly dir: string
  /** Real folders around it, to which a link must not lead back. */
  readonly around: Around
  readonly wanted: Wanted
}

/** Which files are told, and how. */
interface Wanted {
  /** They have just changed. */
  readonly live: boolean
  /** Only those that were touched later. */
  readonly since: number
}
const ALL: Wanted = { live: false, since: 0 }
const CHANGED: Wanted = { live: true, since: 0 }

interface Around {
  readonly dev: number
  readonly ino: number
  readonly next: Around | undefined
}

/** Tells of every file of one folder, then of every change. */
export class Follower {
  private readonly root: string
  private readonly rules: FileRules
  private readonly forbidden: readonly string[]
  private forbiddenStates: readonly (Stats | undefined)[] = []
  private readonly tell: Tell
  /** Its disk, which may not answer. */
  private readonly willAsk: () => void
  private readonly watchers = new Map<string, FSWatcher>()
  private readonly arounds = new Map<string, Around>()
  private parent: FSWatcher | undefined
  private rootState: Stats | undefined
  private wasMounted: boolean
  /** Disks below it. */
  private mounts = ''
  /** Whether a disk keeps the numbers of its files. */
  private readonly numbered = new Map<number, boolean>()
  private told: { readonly present: boolean; readonly mounted: boolean } | undefined
  private queue: Waiting[] = []
  private next = 0
  private isScan = false
  /** Somewhere below it something was missing, and so was the folder itself. */
  private wasAway = false
  private stepPlanned = false
  private unreadable: Unreadable[] = []
  private files = new Gatherer()
  private readonly touched = new Set<string>()
  private touchTimer: ReturnType<typeof setTimeout> | undefined
  private burst = 0
  private calmTimer: ReturnType<typeof setTimeout> | undefined
  private lookTimer: ReturnType<typeof setTimeout> | undefined
  private lookedAt = Date.now()
  private scannedAt = 0
  private glancedAt = 0
  private isGlance = false
  /** What it took to look at everything, in ms of the processor. */
  private effort = 0
  private isUnwatched = false
  private isClosed = false

  constructor(root: string, rules: FolderRules, tell: Tell, wasMounted = false, willAsk = () => {}) {
    this.root = root
    this.wasMounted = wasMounted
    this.rules = new FileRules(rules)
    this.forbidden = rules.forbidden ?? []
    this.tell = tell
    this.willAsk = willAsk
    this.look()
  }

  close(): void {
    this.isClosed = true
    for (const timer of [this.touchTimer, this.calmTimer, this.lookTimer]) clearTimeout(timer)
    this.parent?.close()
    this.unwatch()
  }

  /** Everything, from the top. What a scan under way has still to do is part of the new one. */
  scan(): void {
    if (!this.rootState) return
    this.willAsk()
    this.isScan = true
    this.scannedAt = Date.now()
    this.forbiddenStates = this.forbidden.map(folderState)
    this.numbered.clear()
    this.unreadable = []
    this.tell({ op: 'scanning' })
    this.begin(ALL)
  }

  /** For changes that the system told nobody. */
  private glance(): void {
    this.begin({ live: true, since: this.glancedAt - GLANCE_MARGIN_MS })
  }

  private begin(wanted: Wanted): void {
    this.glancedAt = Date.now()
    this.effort = 0
    this.wasAway = false
    this.queue = [{ dir: '', around: this.aroundRoot(), wanted }]
    this.next = 0
    this.plan()
  }

  /** Whether the folder is there, and still the same one. `isMoved`: it was away, if only for a moment. */
  look(isMoved = false): void {
    if (this.isClosed) return
    this.willAsk()
    clearTimeout(this.lookTimer)
    const now = Date.now()
    // Or the clock was set.
    const slept = Math.abs(now - this.lookedAt) > GAP_MS
    this.lookedAt = now
    const state = this.findRoot()
    const before = this.rootState
    this.rootState = state
    const mounts = state ? mountsBelow(this.root) : ''
    const isSame = isSameFolder(before, state) && mounts === this.mounts
    this.mounts = mounts
    if (!isSame) {
      this.unwatch()
      this.tellRoot(state !== undefined)
    }
    if (!state) this.queue = []
    else if (this.burst > BURST && now - this.scannedAt > RESTLESS_SCAN_MS) this.scanAnew()
    else {
      const isDue = now - this.scannedAt > (this.isUnwatched ? UNWATCHED_SCAN_MS : SCAN_MS)
      const rest = Math.max(GLANCE_MS, this.effort / GLANCE_SHARE)
      if (!isSame || isMoved || slept || isDue) this.scan()
      else if (this.queue.length === 0 && now - this.glancedAt > rest) this.glance()
    }
    this.watchParent()
    this.lookTimer = setTimeout(() => this.look(), state ? LOOK_MS : GONE_LOOK_MS)
  }

  private tellRoot(present: boolean): void {
    const { told, wasMounted: mounted } = this
    if (told?.present === present && told.mounted === mounted) return
    this.told = { present, mounted }
    this.tell({ op: 'root', present, mounted })
  }

  private findRoot(): Stats | undefined {
    const state = folderState(this.root)
    if (!state) return undefined
    // By the system's own way up, which also knows where a link leads.
    const above = folderState(`${this.root}/..`)
    const isMounted = above !== undefined && above.dev !== state.dev
    // Where a disk was, its empty place shows when it is pulled out.
    if (this.wasMounted && !isMounted && isEmpty(this.root)) return undefined
    this.wasMounted = isMounted
    return state
  }

  private watchParent(): void {
    if (this.parent) return
    const own = basename(this.root)
    try {
      this.parent = watch(dirname(this.root), (event, name) => {
        if (name === own || name === null) this.look(name === own && event === 'rename')
      })
      this.parent.on('error', () => this.dropParent())
    } catch {
      this.dropParent()
    }
  }

  private dropParent(): void {
    this.parent?.close()
    this.parent = undefined
  }

  private plan(): void {
    if (this.stepPlanned) return
    this.stepPlanned = true
    setImmediate(() => {
      this.stepPlanned = false
      if (!this.isClosed) this.step()
    })
  }

  private step(): void {
    const until = performance.now() + STEP_MS
    const before = process.threadCpuUsage()
    while (this.next < this.queue.length && performance.now() < until) {
      const waiting = this.queue[this.next++]!
      this.isGlance = waiting.wanted.since > 0
      this.list(waiting)
    }
    this.isGlance = false
    const { user, system } = process.threadCpuUsage(before)
    this.effort += (user + system) / 1000
    if (this.wasAway) {
      this.wasAway = false
      this.look(true)
      return
    }
    if (this.next < this.queue.length) {
      this.plan()
      return
    }
    this.queue = []
    this.next = 0
    this.flush()
    if (!this.isScan || !this.rootState) return
    if (!isSameFolder(this.rootState, folderState(this.root))) {
      // What was not found may be there all the same, on a disk that was pulled out.
      this.look()
      return
    }
    this.isScan = false
    const [links, unreadable] = [true, false].map(isLink =>
      this.unreadable.filter(({ code }) => (code === LEADS_OUT) === isLink),
    )
    this.tell({ op: 'scanned', unreadable: unreadable!, links: links!.map(({ path }) => path) })
  }

  /** Watched before it is listed: nothing may come in between. */
  private list({ dir, around, wanted }: Waiting): void {
    this.willAsk()
    const folder = join(this.root, dir)
    this.watch(dir, folder, around)
    const filter = this.rules.folder(dir)
    const prefix = dir && `${dir}/`
    let entries: import('node:fs').Dirent[]
    try {
      entries = readdirSync(folder, { withFileTypes: true })
    } catch (error) {
      this.fail(dir, error)
      return
    }
    for (const entry of entries) {
      const { name } = entry
      this.willAsk()
      if (entry.isFile()) {
        if (filter.takesFile(name)) this.find(prefix + name, `${folder}/${name}`, wanted)
      } else if (entry.isDirectory()) {
        if (filter.entersFolder(name)) this.enter(prefix + name, around, wanted)
      } else if (entry.isSymbolicLink()) {
        this.examine(prefix + name, filter, around, wanted)
      }
    }
  }

  private enter(dir: string, around: Around, wanted: Wanted): void {
    let state: Stats | undefined
    try {
      state = statSync(join(this.root, dir), { throwIfNoEntry: false })
    } catch (error) {
      this.fail(dir, error)
      return
    }
    if (!state) this.miss(dir)
    if (
      !state?.isDirectory() ||
      this.forbiddenStates.some(one => one?.ino === state.ino && one.dev === state.dev)
    )
      return
    this.queue.push({ dir, around: { dev: state.dev, ino: state.ino, next: around }, wanted })
  }

  /** What the name alone doesn't tell: a link, or something that has just changed. False: it leads out of the folder. */
  private examine(
    path: string,
    filter: ReturnType<FileRules['folder']>,
    around: Around,
    wanted: Wanted,
  ): boolean {
    const full = join(this.root, path)
    const name = basename(path)
    let state: Stats | undefined
    let isLink = false
    let isOutside = false
    try {
      state = statSync(full, { throwIfNoEntry: false })
      isLink = lstatSync(full, { throwIfNoEntry: false })?.isSymbolicLink() === true
      isOutside = state !== undefined && isLink && leadsOut(this.root, full)
    } catch (error) {
      if (filter.takesFile(name)) this.fail(path, error)
      return true
    }
    const isTaken = state?.isFile()
      ? filter.takesFile(name)
      : state?.isDirectory() && filter.entersFolder(name) && !isAround(state, around)
    if (state && isTaken) {
      if (isOutside) this.leaveOut(path, LEADS_OUT)
      else if (state.isDirectory()) this.enter(path, around, wanted)
      else {
        if (isLink) this.watchTarget(path, full)
        this.add(path, state, wanted)
      }
    }
    return !isOutside
  }

  private find(path: string, full: string, wanted: Wanted): void {
    try {
      const state = statSync(full, { throwIfNoEntry: false })
      if (state) this.add(path, state, wanted)
      else this.miss(path)
    } catch (error) {
      this.fail(path, error)
    }
  }

  private miss(path: string): void {
    // The system's names are bytes. What is no text in them can't be asked for, though it is there.
    if (path.includes(NO_LETTER)) this.leaveOut(path, NO_NAME)
    else if (this.rootState) this.wasAway ||= !isSameFolder(this.rootState, folderState(this.root))
  }

  private add(path: string, state: Stats, wanted: Wanted): void {
    if (state.ctimeMs < wanted.since) return
    if (wanted.live !== this.files.live) this.flush()
    this.files.live = wanted.live
    this.files.add(path, state, this.keepsNumbers(path, state) ? state.ino : 0)
    if (this.files.paths.length >= BATCH) this.flush()
  }

  private keepsNumbers(path: string, { dev }: Stats): boolean {
    let keeps = this.numbered.get(dev)
    if (keeps === undefined) {
      keeps = isNumbered(join(this.root, path))
      this.numbered.set(dev, keeps)
    }
    return keeps
  }

  private flush(): void {
    if (this.files.paths.length === 0) return
    this.tell({ op: 'files', live: this.files.live, files: this.files.take() })
  }

  private fail(path: string, error: unknown): void {
    const { code = 'UNKNOWN' } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') this.miss(path)
    // A link that leads back to itself leads nowhere, as a broken one does.
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === 'ELOOP') return
    // What stands for a byte that is no text takes three, so such a name may be too long to ask for.
    this.leaveOut(path, code === 'ENAMETOOLONG' && path.includes(NO_LETTER) ? NO_NAME : code)
  }

  private leaveOut(path: string, code: string): void {
    // The last scan has told of it.
    if (this.isGlance) return
    this.unreadable.push({ path, code })
    // They are told together, at the end of one.
    if (!this.isScan) this.scanWhenCalm()
  }

  private watch(dir: string, folder: string, around: Around): void {
    this.arounds.set(dir, around)
    this.openWatcher(dir, folder, name => this.touch(dir, name))
  }

  /** A link's own folder hears nothing of what is written to the file elsewhere. */
  private watchTarget(path: string, full: string): void {
    this.openWatcher(path, full, () => this.touch(parentOf(path), basename(path)))
  }

  private openWatcher(path: string, full: string, tell: (name: string | null) => void): void {
    if (this.watchers.has(path)) return
    try {
      const watcher = watch(full, (_event, name) => tell(name))
      watcher.on('error', () => this.unwatch(path))
      this.watchers.set(path, watcher)
    } catch (error) {
      const { code, message: reason } = error as NodeJS.ErrnoException
      if (this.isUnwatched || (code !== 'ENOSPC' && code !== 'EMFILE')) return
      this.isUnwatched = true
      console.warn(
        '[folders] the system watches no more folders; this one is looked through now and then',
        this.root,
      )
      this.tell({ op: 'unwatched', code, reason })
    }
  }

  /** With all folders below. */
  private unwatch(dir = ''): void {
    for (const [watched, watcher] of this.watchers) {
      if (dir !== '' && watched !== dir && !watched.startsWith(`${dir}/`)) continue
      watcher.close()
      this.watchers.delete(watched)
      this.arounds.delete(watched)
    }
  }

  private touch(dir: string, name: string | null): void {
    this.burst++
    if (this.burst > BURST) {
      this.scanWhenCalm()
    }
    if (dir === '' && (name === null || name === basename(this.root))) this.look()
    if (name === null) return
    this.touched.add(dir ? `${dir}/${name}` : name)
    this.touchTimer ??= setTimeout(() => {
      this.touchTimer = undefined
      if (this.burst <= BURST) this.burst = 0
      this.readTouched()
    }, GATHER_MS)
  }

  /** Looked through whole once it is quiet again. */
  private scanWhenCalm(): void {
    clearTimeout(this.calmTimer)
    this.calmTimer = setTimeout(() => this.scanAnew(), CALM_MS)
  }

  private scanAnew(): void {
    clearTimeout(this.calmTimer)
    this.burst = 0
    // A folder may have been made anew without a word, and the old one's watcher says nothing of it.
    this.unwatch()
    this.scan()
  }

  private readTouched(): void {
    const paths = [...this.touched]
    this.touched.clear()
    const gone: string[] = []
    for (const path of paths) {
      const dir = parentOf(path)
      const around = this.arounds.get(dir)
      if (!around) continue
      this.willAsk()
      const former = this.arounds.get(path)
      // A folder of this name may be another one than before.
      this.unwatch(path)
      // Now it may be: only a scan tells that nothing is left out any more.
      if (this.unreadable.some(one => one.path === path)) this.scanWhenCalm()
      try {
        const full = join(this.root, path)
        if (lstatSync(full, { throwIfNoEntry: false })) {
          // What lay in the former one has gone with it.
          if (former && !isSameFolder(former, folderState(full))) gone.push(path)
          const isHere = this.examine(path, this.rules.folder(dir), around, CHANGED)
          if (!isHere && !gone.includes(path)) gone.push(path)
        } else {
          gone.push(path)
          if (path.includes(NO_LETTER)) this.scanWhenCalm()
          else this.miss(path)
        }
      } catch (error) {
        this.fail(path, error)
      }
    }
    // Only its next look tells what is left.
    if (gone.length > 0 && !this.wasAway) this.tell({ op: 'gone', paths: gone })
    this.plan()
  }

  private aroundRoot(): Around {
    const { dev, ino } = this.rootState!
    let around: Around | undefined
    for (let folder = dirname(this.root); ; folder = dirname(folder)) {
      const state = folderState(folder)
      if (state) around = { dev: state.dev, ino: state.ino, next: around }
      if (folder === dirname(folder)) break
    }
    return { dev, ino, next: around }
  }
}

function isAround({ dev, ino }: Stats, around: Around | undefined): boolean {
  for (let folder = around; folder; folder = folder.next) {
    if (folder.ino === ino && folder.dev === dev) return true
  }
  return false
}

type Place = Pick<Stats, 'dev' | 'ino'>

function isSameFolder(one: Place | undefined, other: Place | undefined): boolean {
  return one !== undefined && other !== undefined && one.dev === other.dev && one.ino === other.ino
}

function folderState(path: string): Stats | undefined {
  try {
    const state = statSync(path, { throwIfNoEntry: false })
    return state?.isDirectory() ? state : undefined
  } catch {
    return undefined
  }
}

const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))

/** Nobody is told when a disk covers a folder that is watched, or leaves it. */
function mountsBelow(root: string): string {
  try {
    const place = `${realpathSync(root)}/`.replace(/[\s\\]/g, letter => {
      return `\\${letter.charCodeAt(0).toString(8).padStart(3, '0')}`
    })
    const mounts = readFileSync('/proc/self/mountinfo', 'utf8')
      .split('\n')
      .map(line => line.split(' '))
    return mounts.flatMap(([id, , , , path]) => (path?.startsWith(place) ? `${id} ${path}` : [])).join()
  } catch {
    // Other systems have no such list.
    return ''
  }
}

function isNumbered(path: string): boolean {
  try {
    return NUMBERED_DISKS.includes(statfsSync(path).type)
  } catch {
    return false
  }
}

function isEmpty(folder: string): boolean {
  try {
    return readdirSync(folder).length === 0
  } catch {
    return false
  }
}

class Gatherer {
  paths: string[] = []
  live = false
  private sizes = new Float64Array(BATCH)
  private mtimes = new Float64Array(BATCH)
  private ctimes = new Float64Array(BATCH)
  private birthtimes = new Float64Array(BATCH)
  private inos = new Float64Array(BATCH)

  add(path: string, { size, mtimeMs, ctimeMs, birthtimeMs }: Stats, ino: number): void {
    const at = this.paths.push(path) - 1
    this.sizes[at] = size
    this.mtimes[at] = mtimeMs
    this.ctimes[at] = ctimeMs
    this.birthtimes[at] = birthtimeMs
    this.inos[at] = ino
  }

  take(): FoundFiles {
    const { paths, sizes, mtimes, ctimes, birthtimes, inos } = this
    const { length } = paths
    this.paths = []
    const cut = (column: Float64Array) => column.slice(0, length)
    return {
      paths,
      sizes: cut(sizes),
      mtimes: cut(mtimes),
      ctimes: cut(ctimes),
      birthtimes: cut(birthtimes),
      inos: cut(inos),
    }
  }
}
