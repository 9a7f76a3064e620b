import { hash } from 'node:crypto'
import { type Allowance, useAllowance } from '../core/allowances.ts'
import { Refusal } from '../core/answers.ts'
import { newId } from '../core/cipher.ts'
import type { Cloud } from '../core/cloud.ts'
import { flagField, listField, numberField, textField } from '../core/fields.ts'
import type { CloudRequest } from '../core/request.ts'
import { TaskStatus } from '../core/tasks.ts'
import { GIB, type User } from '../core/users.ts'
import { type Files, ROOT, ServiceFolder } from '../files/index.ts'
import { kindOf } from '../files/kinds.ts'
import { safeName } from '../files/names.ts'
import type { Catalogue, Resource } from './catalogue.ts'
import type { CloudTask, CloudTasks, NewTask } from './cloud-tasks.ts'
import { type FoundFile, openLink } from './fetching.ts'
import { readLink } from './links.ts'
import { placeResource } from './saves.ts'
import { readTorrent } from './torrent.ts'

/** A fast download to the computer goes through the drive. */
const FAST_DOWNLOAD = 14
const REFUSE_TWINS = 1
const LARGEST_IN_TORRENT = 40 * GIB
const LARGEST_TORRENT = 200 * GIB
const LARGEST_TORRENT_FILE = 32 * 1024 * 1024
const GAP_MS = 1000

/** What the service is asked to save: a link, or a torrent file in the user's drive. */
interface Wish {
  url?: string
  fid?: string
}

/** Tells what links and torrents hold, and takes them into drives. */
export function registerOffline(cloud: Cloud, files: Files, catalogue: Catalogue, tasks: CloudTasks): void {
  const { db } = cloud
  const { tree } = files
  const awardProduct = cloud.settings.define<string>('parse_award_product', '')

  const resourceOf = async (uid: string, { url, fid }: Wish): Promise<Resource | { http: string }> => {
    if (fid) {
      const row = tree.need(uid, fid)
      if (row.size > LARGEST_TORRENT_FILE) throw new Refusal(25005, 'too large for a torrent')
      const chunks = await Array.fromAsync(await files.contents.read(row.content))
      const torrent = readTorrent(Buffer.concat(chunks as Buffer[]))
      return (
        catalogue.find(torrent.infoHash) ?? {
          key: torrent.infoHash,
          title: torrent.name,
          files: torrent.files,
          isHeld: false,
          seconds: 5,
        }
      )
    }
    const link = readLink(url ?? '')
    if (link.kind === 'http') return { http: link.key }
    const known = catalogue.find(link.key)
    if (!known) throw new Refusal(25005, 'nobody has this resource')
    return known
  }

  const parse = async (request: CloudRequest, entry: 'save_to' | 'download') => {
    const { user, body } = request
    const wish = readWish(body)
    const resource = await resourceOf(user.uid, wish)
    const saves = entry === 'save_to' && body['auto_download'] !== false
    if ('http' in resource) {
      const again = saves ? tasks.underway(user.uid, resource.http) : undefined
      if (again) return twin(again, body)
      const found = await openLink(cloud, resource.http, {
        cookie: textField(body, 'cookie', ''),
        referer: textField(body, 'referer', ''),
      })
      const name = safeName(textField(body, 'title', '') || found.name)
      if (saves) {
        const link = { link: resource.http, task_title: name, referer: textField(body, 'referer', '') }
        return saveLink(user, link, found, () => saveFolder(user.uid, body, ServiceFolder.links))
      }
      found.body.destroy()
      return overview(wish, name, [{ path: name, size: found.size ?? 0 }])
    }
    if (resource.isForbidden) throw new Refusal(22001, '资源涉嫌违规')
    if (!saves) return overview(wish, resource.title, resource.files)
    const again = tasks.underway(user.uid, resource.key)
    if (again) return twin(again, body)
    const pdir = db.transaction(() => saveFolder(user.uid, body, ServiceFolder.torrents))
    const all = resource.files.map((_, number) => number)
    return { data: take(user, resource, all, pdir, 'save_link', 32006), metadata: { tq_gap: GAP_MS } }
  }

  const overview = (wish: Wish, title: string, list: Pick<Resource['files'][number], 'path' | 'size'>[]) => ({
    data: {
      task_id: '',
      token: Buffer.from(JSON.stringify(wish)).toString('base64url'),
      title,
      total_size: list.reduce((sum, file) => sum + file.size, 0),
      finished: true,
      files: list.map(({ path, size }, file_no) => {
        const file_name = path.split('/').at(-1)!
        return { file_no, file_name, size, path, format_type: kindOf(file_name).format_type }
      }),
    },
    metadata: { tq_gap: GAP_MS },
  })

  /** The same link once more, while the first save is still on its way. */
  const twin = (task: CloudTask, body: Record<string, any>) => {
    if (numberField(body, 'conflict_mode', 0) === REFUSE_TWINS) throw new Refusal(32007, '任务重复')
    return { data: taskReply(task), metadata: { tq_gap: GAP_MS } }
  }

  const saveLink = (
    user: User,
    link: Pick<NewTask, 'link' | 'task_title' | 'referer'>,
    found: FoundFile,
    findFolder: () => string,
  ) => {
    const { uid } = user
    const size = found.size ?? 0
    try {
      if (size > cloud.users.largestFile(user)) throw new Refusal(32004, '文件大小超限')
      return db.transaction(() => {
        tree.checkRoom(uid, size)
        useAllowance(cloud.users, uid, 'save_link', 32006)
        const task = tasks.add({ ...link, uid, pdir_fid: findFolder(), size, file_num: 1 }, found)
        return { data: taskReply(task), metadata: { tq_gap: GAP_MS } }
      })
    } catch (error) {
      found.body.destroy()
      throw error
    }
  }

  /** What the service holds is in the drive at once; anything else becomes a task. */
  const take = (
    user: User,
    resource: Resource,
    numbers: readonly number[],
    pdir_fid: string,
    allowance: Allowance,
    code: number,
  ) => {
    const chosen = numbers.map(number => resource.files[number])
    if (chosen.length === 0 || chosen.includes(undefined)) throw new Refusal(14007, 'no such file')
    const sizes = chosen.map(file => file!.size)
    const size = sizes.reduce((sum, one) => sum + one, 0)
    if (sizes.some(one => one > LARGEST_IN_TORRENT)) throw new Refusal(25003, '单个文件大小超限')
    if (size > LARGEST_TORRENT) throw new Refusal(25004, '文件总大小超限')
    if (sizes.some(one => one > cloud.users.largestFile(user))) throw new Refusal(32004, '文件大小超限')
    return db.transaction(() => {
      tree.checkRoom(user.uid, size)
      useAllowance(cloud.users, user.uid, allowance, code)
      const fields = {
        uid: user.uid,
        task_title: chosen.length === 1 ? chosen[0]!.path.split('/').at(-1)! : resource.title,
        link: resource.key,
        chosen: numbers.join(),
        pdir_fid,
        size,
        file_num: chosen.length,
      }
      if (!resource.isHeld) return taskReply(tasks.add({ ...fields, ends_at: tasks.endOf(resource.key) }))
      const { top, completed } = placeResource(files, fields, resource)
      const done = {
        status: TaskStatus.finished,
        fid: top.fid,
        pdir_fid: top.pdir_fid,
        completed_num: completed,
      }
      return taskReply(tasks.add({ ...fields, ...done }))
    })
  }

  const taskReply = (task: CloudTask) => {
    const { task_id, task_title, fid, pdir_fid, size, status } = task
    const row = fid ? tree.find(task.uid, fid) : undefined
    return {
      task_id,
      title: task_title,
      total_size: size,
      finished: status === TaskStatus.finished,
      // Clients take a reply without a file for a failed one.
      file_info: { fid, pdir_fid, file_name: row?.file_name ?? task_title, size },
      ...(fid && { fid, dir_fid: pdir_fid, play_info: { fid, task_id } }),
    }
  }

  /** `save_path` is relative to the root; the picker shows the root as "我的文件". */
  const saveFolder = (uid: string, body: Record<string, any>, standard: string): string => {
    const path = textField(body, 'save_path', standard).replace(/^我的文件(\/|$)/, '')
    return tree.ensureFolder(uid, ROOT, path)
  }

  for (const entry of ['save_to', 'download'] as const) {
    const path = `/1/clouddrive/offline/${entry}`
    cloud.drive(`POST ${path}/parse`, request => parse(request, entry), { waits: true })

    cloud.drive(`POST ${path}/download_predict`, ({ body }) => {
      const link = readLink(textField(body, 'url'))
      const isHeld = link.kind === 'http' ? tasks.isKnown(link.key) : catalogue.find(link.key)?.isHeld
      return {
        data: {
          resource_info: { download_task_finish: isHeld ? 1 : 0, download_id: hash('sha1', link.key) },
          ts_hash_required_indices: [],
        },
      }
    })

    cloud.drive(`POST ${path}/scene_predict`, () => ({ data: { scene_info: { parse_session: newId() } } }))
  }

  cloud.drive(
    'POST /1/clouddrive/offline/download/submit',
    async ({ user, body }) => {
      const wish = readToken(textField(body, 'token'))
      const isFast = numberField(body, 'parse_mode', 0) === FAST_DOWNLOAD
      const resource = await resourceOf(user.uid, wish)
      const pdir = tree.needFolder(user.uid, textField(body, 'pdir_fid', ROOT))
      const numbers = [...new Set(listField(body, 'selected_files').map(Number))]
      // A link in a wrapping of its own may lead to a web server.
      if ('http' in resource) {
        const found = await openLink(cloud, resource.http)
        const link = { link: resource.http, task_title: safeName(found.name) }
        return saveLink(user, link, found, () => pdir)
      }
      if (resource.isForbidden) throw new Refusal(22001, '资源涉嫌违规')
      if (isFast && !resource.isHeld) throw new Refusal(14002, 'the service does not hold this resource')
      if (tasks.underway(user.uid, resource.key)) throw new Refusal(32007, '任务重复')
      const reply = isFast
        ? take(user, resource, numbers, pdir, 'fast_download', 32022)
        : take(user, resource, numbers, pdir, 'offline_download', 32005)
      return {
        data: {
          ...reply,
          ...(isFast && { speedup_dl_info: { speedup_session: newId() } }),
          ...(awardProduct() !== '' && { distribute_info: { code: 0, product_id: awardProduct() } }),
        },
      }
    },
    { waits: true },
  )

  cloud.drive('GET /1/clouddrive/offline/save_to/target_dir', ({ uid, query }) => {
    const known = tree.child(uid, ROOT, ServiceFolder.links)
    if (!known && !flagField(query, 'create')) return { data: {} }
    const { fid, file_name } = tree.need(uid, tree.ensureFolder(uid, ROOT, ServiceFolder.links))
    return { data: { dir: { fid, file_name } } }
  })

  db.migrate('link-hints', [
    'CREATE TABLE link_hints (url TEXT PRIMARY KEY, uid TEXT NOT NULL, hint TEXT NOT NULL) WITHOUT ROWID',
  ])
  cloud.drive('POST /1/clouddrive/offline/save_to/resource_patch', ({ uid, body }) => {
    const hint = JSON.stringify(body)
    db.run('INSERT OR REPLACE INTO link_hints VALUES (?, ?, ?)', textField(body, 'url'), uid, hint)
    return {}
  })
  cloud.control('GET /link-hints', ({ query }) => {
    const row = db.get<{ hint: string }>('SELECT hint FROM link_hints WHERE url = ?', textField(query, 'url'))
    if (!row) throw new Refusal('UNKNOWN', 'no client has probed this link', { status: 404 })
    return JSON.parse(row.hint)
  })
}

function readWish(body: Record<string, any>): Wish {
  const [url, fid] = [textField(body, 'url', ''), textField(body, 'fid', '')]
  if (!url && !fid) throw new Refusal(14007, 'a link or a torrent is needed')
  return fid ? { fid } : { url }
}

/** Names the resource again. It proves nothing: whoever submits is checked like one who parses. */
function readToken(token: string): Wish {
  try {
    return readWish(JSON.parse(Buffer.from(token, 'base64url').toString()))
  } catch {
    throw new Refusal(25005, 'the token is faulty')
  }
}
