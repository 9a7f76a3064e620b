import { rmSync } from 'node:fs'
import { Refusal } from '../core/answers.ts'
import { newId } from '../core/cipher.ts'
import type { Cloud } from '../core/cloud.ts'
import { listField, numberField, textField } from '../core/fields.ts'
import { TaskStatus } from '../core/tasks.ts'
import { type FileRow, type Files, ROOT, ServiceFolder } from '../files/index.ts'
import { safeName } from '../files/names.ts'
import type { Catalogue, Resource } from './catalogue.ts'
import { type FoundFile, openLink } from './fetching.ts'

const KIND = 'offline'
const TASK_TYPE = 5
/** How long a deleted task still answers that it was cancelled. */
const FORGOTTEN_MS = 600_000

/** Why a task has failed, as clients show it. */
const TaskError = { unreadable: 1001, notFound: 1002, tooLate: 1003, noSpace: 1004 } as const

export interface CloudTask {
  task_id: string
  uid: string
  task_title: string
  status: number
  /** Key of what it saves: equal for equal links. */
  link: string
  referer: string
  /** Numbers of the chosen files, joined by ","; "" for an http link. */
  chosen: string
  pdir_fid: string
  /** What it made: a file or a folder. */
  fid: string
  size: number
  file_num: number
  completed_num: number
  error_code: number
  error_msg: string
  created_at: number
  updated_at: number
  /** When a known resource will be there. */
  ends_at: number
  is_deleted: number
}

export type NewTask = Pick<CloudTask, 'uid' | 'task_title' | 'link' | 'pdir_fid' | 'size' | 'file_num'> &
  Partial<CloudTask>

/** Links on their way into drives. They go on by themselves, also over a restart. */
export class CloudTasks {
  private readonly cloud: Cloud
  private readonly files: Files
  private readonly catalogue: Catalogue
  private readonly running = new Map<string, { stop: AbortController; progress: number }>()
  /** Tasks that go as a tester has ordered. */
  private readonly played = new Map<string, { polls: number; asked: number; end: string }>()

  constructor(cloud: Cloud, files: Files, catalogue: Catalogue) {
    this.cloud = cloud
    this.files = files
    this.catalogue = catalogue
    const { db } = cloud
    db.migrate('cloud-tasks', [
      `CREATE TABLE cloud_tasks (
        task_id TEXT PRIMARY KEY,
        uid TEXT NOT NULL,
        task_title TEXT NOT NULL,
        status INTEGER NOT NULL,
        link TEXT NOT NULL,
        referer TEXT NOT NULL,
        chosen TEXT NOT NULL,
        pdir_fid TEXT NOT NULL,
        fid TEXT NOT NULL,
        size INTEGER NOT NULL,
        file_num INTEGER NOT NULL,
        completed_num INTEGER NOT NULL,
        error_code INTEGER NOT NULL,
        error_msg TEXT NOT NULL,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL,
        ends_at INTEGER NOT NULL,
        is_deleted INTEGER NOT NULL
      ) WITHOUT ROWID;
      CREATE INDEX cloud_tasks_uid ON cloud_tasks (uid, is_deleted, status, created_at);
      CREATE INDEX cloud_tasks_link ON cloud_tasks (link, status);`,
    ])
    for (const task of db.all<CloudTask>('SELECT * FROM cloud_tasks WHERE status < 2')) this.run(task)
    cloud.onClose(() => this.stopAll())
    cloud.onSeed(() => this.stopAll())
    this.register()
  }

  /** Stores a task; one that is under way starts once that is safe. `found` is an answer that has begun to arrive. */
  add(fields: NewTask, found?: FoundFile): CloudTask {
    const { db } = this.cloud
    const now = Date.now()
    const task: CloudTask = {
      task_id: newId(),
      status: TaskStatus.running,
      referer: '',
      chosen: '',
      fid: '',
      completed_num: 0,
      error_code: 0,
      error_msg: '',
      created_at: now,
      updated_at: now,
      ends_at: 0,
      is_deleted: 0,
      ...fields,
    }
    db.transaction(() => {
      db.run('DELETE FROM cloud_tasks WHERE is_deleted = 1 AND updated_at < ?', now - FORGOTTEN_MS)
      const columns = Object.keys(task)
      db.run(
        `INSERT INTO cloud_tasks (${columns}) VALUES (${columns.map(() => '?')})`,
        ...Object.values(task),
      )
      if (task.status < TaskStatus.finished) db.onceStored(() => this.run(task, found))
    })
    return task
  }

  find(uid: string, id: string): CloudTask | undefined {
    return this.cloud.db.get('SELECT * FROM cloud_tasks WHERE task_id = ? AND uid = ?', id, uid)
  }

  /** One of this link that is under way. */
  underway(uid: string, link: string): CloudTask | undefined {
    return this.cloud.db.get(
      'SELECT * FROM cloud_tasks WHERE link = ? AND status < 2 AND uid = ? AND is_deleted = 0',
      link,
      uid,
    )
  }

  /** Whether somebody has saved this link before. */
  isKnown(link: string): boolean {
    return this.cloud.db.get('SELECT 1 FROM cloud_tasks WHERE link = ? AND status = 2', link) !== undefined
  }

  /** Puts a known resource into the drive. Answers its topmost entry and how many files came. */
  place(
    { uid, pdir_fid, chosen, task_title }: Pick<CloudTask, 'uid' | 'pdir_fid' | 'chosen' | 'task_title'>,
    resource: Resource,
  ): { top: FileRow; completed: number } {
    const { tree } = this.files
    const wanted = chosen.split(',').map(number => resource.files[Number(number)]!)
    const there = wanted.filter(file => file.content)
    if (there.length === 0) throw new Refusal(TaskError.notFound, '资源不存在')
    const pdir = this.target(uid, pdir_fid, ServiceFolder.torrents)
    const folder =
      wanted.length === 1
        ? undefined
        : tree.createFolder(uid, pdir, safeName(task_title), { clash: 'suffix', file_source: 'SAVE_TO' })
    const rows = there.map(({ path, content }) => {
      const steps = path.split('/').map(safeName)
      const name = steps.pop()!
      return tree.addFile(uid, {
        pdir_fid: folder ? tree.ensureFolder(uid, folder.fid, steps.join('/')) : pdir,
        file_name: name,
        content: content!(),
        file_source: 'SAVE_TO',
      })
    })
    const top = folder ? tree.need(uid, folder.fid) : rows[0]!
    this.files.recent.add(uid, 'OFFLINE_DOWNLOAD', [top.fid])
    return { top, completed: there.length }
  }

  /** As clients get it. */
  describe(task: CloudTask) {
    const {
      referer: _referer,
      chosen: _chosen,
      ends_at: _end,
      is_deleted: _deleted,
      uid,
      link,
      ...fields
    } = task
    const row = task.fid ? this.files.tree.find(uid, task.fid) : undefined
    const file = row?.bin === 0 ? this.files.describe(row) : undefined
    return {
      ...fields,
      task_type: TASK_TYPE,
      // By this field clients tell a task from an error.
      finished: task.status === TaskStatus.finished,
      progress: this.progress(task),
      dir_fid: file?.pdir_fid ?? task.pdir_fid,
      download_type: /^https?:/.test(link) ? 'http' : 'magnet',
      file_type: file?.file_type ?? (task.file_num > 1 ? 0 : 1),
      format_type: file?.format_type ?? '',
      file_category: file?.category ?? 0,
      ...(file?.thumbnail && { thumbnail: file.thumbnail }),
    }
  }

  private register(): void {
    const { cloud } = this
    const { db } = cloud
    const read = (uid: string, id: string) => {
      this.play(id)
      const task = this.find(uid, id)
      if (!task) throw new Refusal(14004, 'no such task')
      return this.describe(task)
    }

    cloud.drive('POST /1/clouddrive/offline/save_to/progress', ({ uid, body }) => ({
      data: { list: listField(body, 'task_ids').map(id => read(uid, id)) },
      metadata: { tq_gap: 1000 },
    }))

    cloud.drive('GET /1/clouddrive/task/count', ({ uid, query }) => {
      const rows = db.all<{ status: number; number: number }>(
        `SELECT status, count(*) AS number FROM cloud_tasks
         WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)} GROUP BY status`,
        uid,
      )
      return { data: { count: Object.fromEntries(rows.map(({ status, number }) => [status, number])) } }
    })

    cloud.drive('GET /1/clouddrive/task/current/list', ({ uid, query }) => {
      const rows = db.all<CloudTask>(
        `SELECT * FROM cloud_tasks WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)}
         ORDER BY created_at DESC, task_id DESC LIMIT ?`,
        uid,
        Math.min(10_000, Math.max(1, Math.trunc(numberField(query, '_size', 20)))),
      )
      return { data: { list: rows.map(({ task_id }) => read(uid, task_id)) }, metadata: { tq_gap: 5000 } }
    })

    cloud.drive('POST /1/clouddrive/task/delete/all', ({ uid, query }) => {
      const rows = db.all<CloudTask>(
        `SELECT * FROM cloud_tasks WHERE uid = ? AND is_deleted = 0 AND ${isListed(query)}`,
        uid,
      )
      for (const task of rows) this.delete(task)
      return {}
    })

    cloud.drive(
      'POST /1/clouddrive/task/status',
      async ({ uid, body }) => {
        const isRetry = numberField(body, 'op_type', 1) === 1
        const list = listField(body, 'task_ids').map(task_id => ({ task_id, status: 0 }))
        // Decompressions are steered here as well.
        for (const item of list) {
          if (this.find(uid, item.task_id)) continue
          item.status = isRetry
            ? await cloud.tasks.retry(uid, item.task_id, body['extra'] ?? {})
            : cloud.tasks.drop(uid, item.task_id)
        }
        db.transaction(() => {
          for (const item of list) {
            const task = this.find(uid, item.task_id)
            if (!task) continue
            if (isRetry) this.retry(task)
            else this.delete(task)
            item.status = this.find(uid, item.task_id)!.status
          }
        })
        return { data: { list } }
      },
      { waits: true },
    )

    cloud.control('GET /links', () => this.catalogue.links())
    cloud.control('GET /cloud-tasks', ({ query }) =>
      db.all(`SELECT * FROM cloud_tasks WHERE uid = ? ORDER BY created_at DESC`, textField(query, 'uid')),
    )
  }

  private delete({ task_id }: CloudTask): void {
    this.cloud.db.run(
      'UPDATE cloud_tasks SET status = 4, is_deleted = 1, updated_at = ? WHERE task_id = ?',
      Date.now(),
      task_id,
    )
    this.cloud.db.onceStored(() => this.stop(task_id))
  }

  private retry(task: CloudTask): void {
    if (task.is_deleted || task.status < TaskStatus.failed) return
    this.files.tree.checkRoom(task.uid, task.size)
    const now = Date.now()
    const ends_at = this.endOf(task.link, now)
    this.cloud.db.run(
      "UPDATE cloud_tasks SET status = 1, error_code = 0, error_msg = '', updated_at = ?, ends_at = ? WHERE task_id = ?",
      now,
      ends_at,
      task.task_id,
    )
    this.cloud.db.onceStored(() => this.run({ ...task, status: 1, updated_at: now, ends_at }))
  }

  /** When the download of a known resource that begins now will be there. */
  endOf(link: string, now = Date.now()): number {
    return now + (this.catalogue.find(link)?.seconds ?? 5) * 1000
  }

  private progress(task: CloudTask): number {
    if (task.status === TaskStatus.finished) return 1000
    const fetched = this.running.get(task.task_id)?.progress ?? 0
    const played = this.played.get(task.task_id)
    if (played) return Math.min(990, Math.round((played.asked / (played.polls + 1)) * 1000))
    if (task.status !== TaskStatus.running || task.ends_at === 0) return fetched
    const part = (Date.now() - task.updated_at) / Math.max(1, task.ends_at - task.updated_at)
    return Math.max(0, Math.min(990, Math.round(part * 1000)))
  }

  private run(task: CloudTask, found?: FoundFile): void {
    const script = this.cloud.tasks.takeScript(KIND)
    if (!script || (script.end === 'finish' && script.polls < 1)) {
      this.begin(task, found)
      return
    }
    found?.body.destroy()
    this.played.set(task.task_id, { polls: script.polls, asked: 0, end: script.end })
  }

  private begin(task: CloudTask, found?: FoundFile): void {
    const state = { stop: new AbortController(), progress: 0 }
    this.running.set(task.task_id, state)
    const work = /^https?:/.test(task.link)
      ? this.fetch(task, state, found)
      : this.waitFor(task, state.stop.signal)
    work
      .catch(error => {
        if (state.stop.signal.aborted) return
        if (!(error instanceof Refusal)) console.error('Saving a link failed:', error)
        this.cloud.db.storeInTime(() => this.fail(task, error))
      })
      .finally(() => {
        if (this.running.get(task.task_id) === state) this.running.delete(task.task_id)
      })
  }

  private async waitFor(task: CloudTask, signal: AbortSignal): Promise<void> {
    const resource = this.catalogue.find(task.link)
    const left = task.ends_at - Date.now()
    await pause(resource?.breaks ? left / 2 : left, signal)
    // The service knows from a torrent what should be there, but nobody to get it from.
    if (!resource) throw new Refusal(TaskError.notFound, '资源不存在')
    if (resource.breaks) throw new Refusal(TaskError.tooLate, '下载超时')
    this.finish(task, () => this.place(task, resource))
  }

  private async fetch(
    task: CloudTask,
    state: { stop: AbortController; progress: number },
    found?: FoundFile,
  ): Promise<void> {
    const { signal } = state.stop
    const { contents, tree, recent } = this.files
    const { body, size, type } =
      found ?? (await openLink(this.cloud, task.link, { referer: task.referer, signal }))
    signal.addEventListener('abort', () => body.destroy())
    const { users } = this.cloud
    const largest = users.largestFile(users.find(task.uid)!)
    const arrived = contents.collect(body, length => {
      if (size) state.progress = Math.min(990, Math.floor((length / size) * 1000))
      // What has no end must not fill the disk.
      else if (length > largest) throw new Refusal(32003, '文件过大')
    })
    const { draft, fingerprint } = await arrived.catch(error => {
      throw error.code === 'ECONNRESET' ? new Refusal(TaskError.tooLate, '下载中断') : error
    })
    try {
      signal.throwIfAborted()
      this.finish(task, () => {
        const top = tree.addFile(task.uid, {
          pdir_fid: this.target(task.uid, task.pdir_fid, ServiceFolder.links),
          file_name: safeName(task.task_title),
          content: contents.keep(draft, fingerprint),
          file_source: 'SAVE_TO',
          format_type: type,
        })
        recent.add(task.uid, 'SAVE_TO', [top.fid])
        return { top, completed: 1 }
      })
    } finally {
      rmSync(draft, { force: true })
    }
  }

  private finish({ task_id }: CloudTask, work: () => { top: FileRow; completed: number }): void {
    const { db } = this.cloud
    db.transaction(() => {
      // It may have been deleted a moment ago.
      if (!db.get('SELECT 1 FROM cloud_tasks WHERE task_id = ? AND status < 2', task_id)) return
      const { top, completed } = work()
      db.run(
        `UPDATE cloud_tasks SET status = 2, fid = ?, pdir_fid = ?, size = max(size, ?), completed_num = ?, updated_at = ?
         WHERE task_id = ?`,
        top.fid,
        top.pdir_fid,
        top.size,
        completed,
        Date.now(),
        task_id,
      )
    })
  }

  private fail({ task_id }: CloudTask, error: unknown): void {
    const code = error instanceof Refusal ? Number(error.code) : 0
    const known: number[] = Object.values(TaskError)
    const error_code = code === 32003 ? TaskError.noSpace : known.includes(code) ? code : TaskError.notFound
    this.cloud.db.run(
      'UPDATE cloud_tasks SET status = 3, error_code = ?, error_msg = ?, updated_at = ? WHERE task_id = ? AND status < 2',
      error_code,
      error instanceof Error ? error.message : '',
      Date.now(),
      task_id,
    )
  }

  /** Counts a question about a task that a tester has ordered, and ends it when its time has come. */
  private play(task_id: string): void {
    const played = this.played.get(task_id)
    if (!played) return
    const { db } = this.cloud
    const isOver = ++played.asked > played.polls
    const task = db.get<CloudTask>('SELECT * FROM cloud_tasks WHERE task_id = ?', task_id)!
    if (played.end === 'finish') {
      // The work follows the last answer that says "running", so the next one finds it done.
      if (played.asked < played.polls) return
      db.onceStored(() => this.begin({ ...task, ends_at: 0 }))
    } else if (!isOver) return
    else if (played.end === 'fail') this.fail(task, new Refusal(TaskError.tooLate, '下载超时'))
    else db.run('UPDATE cloud_tasks SET status = 4 WHERE task_id = ?', task_id)
    this.played.delete(task_id)
  }

  /** The folder may have been deleted since the task began. */
  private target(uid: string, fid: string, otherwise: string): string {
    const { tree } = this.files
    const isThere = fid === ROOT || tree.find(uid, fid)?.bin === 0
    return isThere ? fid : tree.ensureFolder(uid, ROOT, otherwise)
  }

  private stop(task_id: string): void {
    this.played.delete(task_id)
    this.running.get(task_id)?.stop.abort()
    this.running.delete(task_id)
  }

  private stopAll(): void {
    for (const task_id of [...this.running.keys(), ...this.played.keys()]) this.stop(task_id)
  }
}

/** `status` of a query as a condition; only digits get through. */
function isListed(query: Record<string, string>): string {
  const statuses = (query['status'] ?? '0,1,2,3,4').split(',').filter(status => /^\d$/.test(status))
  const types = (query['task_type'] || String(TASK_TYPE)).split(',')
  return types.includes(String(TASK_TYPE)) ? `status IN (${statuses.join()})` : 'FALSE'
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((done, fail) => {
    const timer = setTimeout(done, Math.max(0, ms))
    timer.unref()
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      fail(signal.reason)
    })
  })
}
