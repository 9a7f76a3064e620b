import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { flagField, listField, numberField, textField } from '../core/fields.ts'
import { pageOf } from '../core/lists.ts'
import type { TaskControl, TaskData } from '../core/tasks.ts'
import type { User } from '../core/users.ts'
import { Archive, type ArchiveNode } from './archive-reader.ts'
import { type FileRow, ROOT, ServiceFolder } from './file-row.ts'
import type { Files } from './files.ts'
import { kindOf } from './kinds.ts'
import { place, takeOut } from './unpacking.ts'

const KIND = 'unarchive'
const PASSWORD_MS = 1_800_000
const FREE_TRIES = 3

interface UnpackWish {
  fid: string
  /** Null: the whole archive. */
  path_no_list: number[] | null
  /** "" for the folder into which archives are unpacked by default. */
  to_pdir_fid: string
}

/** Looks into archives and unpacks them. */
export function registerArchives(cloud: Cloud, files: Files): void {
  const { db } = cloud
  const { tree, contents } = files
  const slowReading = cloud.settings.define('archive_polls', 0)
  const polls = new Map<string, number>()
  const passwords = new Map<string, { password: string; until: number }>()
  cloud.onSeed(() => passwords.clear())

  /** The archive, unlocked by the password in the request, or else by the last password that was right. */
  async function unlocked(
    uid: string,
    body: Record<string, any>,
  ): Promise<{ archive: Archive; row: FileRow; password: string }> {
    const row = tree.need(uid, textField(body, 'fid'))
    if (row.file_type !== 1) throw new Refusal(26101, 'no archive')
    const path = await contents.path(row.content)
    if (path === undefined) throw new Refusal(26102, 'the archive is too large')
    const key = `${uid} ${row.content}`
    const kept = passwords.get(key)
    const password = textField(body, 'pwd', '') || (kept && kept.until > cloud.now() ? kept.password : '')
    const archive = await Archive.open(path, row.size)
    try {
      await archive.unlock(password)
    } catch (error) {
      await archive.close()
      throw error
    }
    if (password !== '') {
      if (passwords.size > 1000) passwords.clear()
      passwords.set(key, { password, until: cloud.now() + PASSWORD_MS })
    }
    return { archive, row, password }
  }

  const allowance = ({ member_type, quotas }: User) => ({
    base_enough: member_type !== 'NORMAL' || (quotas['unarchive_used'] ?? 0) < FREE_TRIES,
    extend_left: Number(quotas['unarchive_extend'] ?? 0),
  })

  const countUse = (user: User) => {
    const { base_enough, extend_left } = allowance(user)
    if (!base_enough && extend_left <= 0) throw new Refusal(32020, 'the trial is over')
    const change = base_enough
      ? { unarchive_used: (user.quotas['unarchive_used'] ?? 0) + 1 }
      : { unarchive_extend: extend_left - 1 }
    cloud.users.update(user.uid, { quotas: { ...user.quotas, ...change } })
  }

  const targetFolder = (uid: string) => tree.ensureFolder(uid, ROOT, ServiceFolder.archives)

  cloud.drive(
    'POST /1/clouddrive/archive/preview_tree',
    async ({ uid, body }) => {
      const { size, offset } = pageOf(body)
      const key = `${uid} ${textField(body, 'fid')}`
      const polled = polls.get(key) ?? 0
      if (polled < slowReading()) {
        polls.set(key, polled + 1)
        return { data: { finish: false, file_list: [] }, metadata: { _count: 0, _size: size, tq_gap: 500 } }
      }
      polls.delete(key)
      const { archive } = await unlocked(uid, body)
      await archive.close()
      const inside = archive.nodes.filter(node => node.parent === numberField(body, 'path_no', 0))
      const shown = inside.slice(offset, offset + size)
      return {
        data: {
          finish: true,
          file_list: shown.map(node => {
            const { category, format_type } = kindOf(node.name)
            return {
              path_no: node.no,
              file_name: node.name,
              size: node.size,
              is_folder: node.isFolder,
              category: node.isFolder ? 0 : category,
              format_type: node.isFolder ? '' : format_type,
            }
          }),
        },
        metadata: { _count: shown.length, _size: size, tq_gap: 500 },
      }
    },
    { waits: true },
  )

  cloud.drive('GET /1/clouddrive/archive/right_times', ({ user }) => ({ data: allowance(user) }))

  cloud.drive('GET /1/clouddrive/archive/target_dir', ({ uid, query }) => {
    const known = tree.child(uid, ROOT, ServiceFolder.archives)
    if (!known && !flagField(query, 'auto_create')) return { data: {} }
    const { fid, file_name } = tree.need(uid, targetFolder(uid))
    return { data: { dir: { fid, file_name, full_path: [] } } }
  })

  const checkFree = (uid: string) => {
    if (cloud.tasks.isRunning(uid, KIND)) throw new Refusal(32019, 'another decompression runs')
  }

  /** Refuses an archive that can't be unpacked. Otherwise resolves with the function that unpacks it. */
  async function prepare(uid: string, wish: UnpackWish, pwd: string) {
    checkFree(uid)
    const to = wish.to_pdir_fid && tree.needFolder(uid, wish.to_pdir_fid)
    const { archive, row, password } = await unlocked(uid, { fid: wish.fid, pwd })
    await archive.close()
    checkFree(uid)
    const isWhole = wish.path_no_list === null
    const nodes = isWhole ? archive.nodes : selected(archive.nodes, wish.path_no_list ?? [])
    if (nodes.length === 0 && !isWhole) throw new Refusal(21001, 'no such entry')
    const size = nodes.reduce((sum, node) => sum + node.size, 0)
    tree.checkRoom(uid, size)
    const wrapper = isWhole ? row.file_name.replace(/\.\w{1,5}$/, '') : ''
    return (task: TaskControl): Promise<TaskData> =>
      takeOut(contents, { row, nodes, password }, task, entries => {
        const made = db.transaction(() => {
          const target = to ? tree.needFolder(uid, to) : targetFolder(uid)
          return place(files, uid, target, wrapper, entries)
        })
        return { progress: 1000, unarchive_result: { list: made.map(files.describe) } }
      })
  }

  cloud.drive(
    'POST /1/clouddrive/archive/unarchive',
    async ({ uid, body }) => {
      const wish: UnpackWish = {
        fid: textField(body, 'fid'),
        path_no_list:
          numberField(body, 'select_mode', 0) === 2 ? listField(body, 'path_no_list').map(Number) : null,
        to_pdir_fid: textField(body, 'to_pdir_fid', ''),
      }
      const work = await prepare(uid, wish, textField(body, 'pwd', ''))
      return db.transaction(() => {
        countUse(cloud.users.find(uid)!)
        return cloud.tasks.start(uid, KIND, work, wish)
      })
    },
    { waits: true },
  )
  cloud.tasks.onRetry(KIND, (uid, wish, extra) => prepare(uid, wish, textField(extra, 'pwd', '')))
}

/**
 * Returns the entries with these numbers and everything below them. In `nodes`, each folder comes before its contents,
 * so one pass finds them all.
 */
function selected(nodes: readonly ArchiveNode[], numbers: readonly number[]): ArchiveNode[] {
  const chosen = new Set(numbers)
  for (const node of nodes) if (chosen.has(node.parent)) chosen.add(node.no)
  return nodes.filter(node => chosen.has(node.no))
}
