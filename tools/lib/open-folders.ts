import { spawnSync } from 'node:child_process'
import { lstatSync, readFileSync, realpathSync, type Stats } from 'node:fs'
import { dirname } from 'node:path'

/**
 * Checks whether other users could put files into `folders`, or replace these folders. Returns the folder that lets
 * them do so: one of `folders`, or a folder above them.
 */
export function findOpening(...folders: readonly string[]): string | undefined {
  if (process.platform === 'win32') return undefined
  const targets = new Set(folders.map(folder => realpathSync(folder)))
  // This set contains each folder only once, so that no folder is checked twice. To check a folder, `isOpen` may have
  // to start another program, which takes time.
  const steps = new Set([...targets, ...[...targets, ...folders].flatMap(stepsTo)])
  return [...steps].find(step => {
    const about = lstatSync(step, { throwIfNoEntry: false })
    return about && isOpen(step, about, targets.has(step))
  })
}

function stepsTo(folder: string): string[] {
  const above = dirname(folder)
  return above === folder ? [folder] : [folder, ...stepsTo(above)]
}

function isOpen(path: string, { uid, gid, mode }: Stats, isTarget: boolean): boolean {
  if (uid !== 0 && uid !== process.getuid!()) return true
  if ((mode & 0o170000) === 0o120000) return false // a symbolic link has no permissions of its own
  const isWritable = (mode & 0o002) !== 0 || ((mode & 0o020) !== 0 && letsOthersWrite(path, gid))
  // In folders like /tmp, users can only move their own files. So nobody else can replace ours.
  return isWritable && (isTarget || (mode & 0o1000) === 0)
}

/**
 * Returns whether other users can change a folder that is writable for its group. They may be members of the group, or
 * be named in an access control list (ACL).
 */
function letsOthersWrite(path: string, gid: number): boolean {
  const [bits = ''] = (spawnSync('ls', ['-ld', path], { encoding: 'utf8' }).stdout ?? '').split(' ')
  if (!bits.endsWith('+')) return !isOwnGroup(gid)
  const { status, stdout } = spawnSync('getfacl', ['-cpn', path], { encoding: 'utf8' })
  if (status !== 0) return true // the ACL can't be read, so it may allow other users to write
  return [...stdout.matchAll(/^(user|group):(\d*):.w/gm)].some(([, kind, id]) => {
    if (kind === 'group') return !isOwnGroup(id === '' ? gid : Number(id))
    return !['', '0', String(process.getuid!())].includes(id!)
  })
}

const ownGroups = new Map<number, boolean>()

/**
 * Returns whether this user is the only member of a group. Many systems give each user such a group. A folder that only
 * this group may change is safe from other users.
 */
function isOwnGroup(gid: number): boolean {
  const known = ownGroups.get(gid) ?? hasNobodyElse(gid)
  ownGroups.set(gid, known)
  return known
}

function hasNobodyElse(gid: number): boolean {
  const uid = process.getuid!()
  const [name] = entryOf('passwd', uid)
  const members = entryOf('group', gid)[3]?.split(',') ?? []
  const users = readFileSync('/etc/passwd', 'utf8').split('\n')
  const isOther = (line: string) => {
    const [, , id, group] = line.split(':')
    return group === String(gid) && id !== String(uid)
  }
  return members.every(member => member === '' || member === name) && !users.some(isOther)
}

/** Finds a user or a group by its id, even if it is stored on a server. */
function entryOf(list: 'passwd' | 'group', id: number): string[] {
  return (spawnSync('getent', [list, String(id)], { encoding: 'utf8' }).stdout ?? '').trim().split(':')
}
