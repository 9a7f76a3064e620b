import { spawnSync } from 'node:child_process'
import { lstatSync, readFileSync, realpathSync, type Stats } from 'node:fs'
import { dirname } from 'node:path'

/** What lets other users put files of theirs into `folders`, or others in their place: one of them, or one on the way there. */
export function findOpening(...folders: readonly string[]): string | undefined {
  if (process.platform === 'win32') return undefined
  const targets = new Set(folders.map(folder => realpathSync(folder)))
  // Each is looked at once, since that may take a program of the system.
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
  if ((mode & 0o170000) === 0o120000) return false // a link has no rights of its own
  const isWritable = (mode & 0o002) !== 0 || ((mode & 0o020) !== 0 && letsOthersWrite(path, gid))
  // In folders like /tmp, everybody can move his own things alone.
  return isWritable && (isTarget || (mode & 0o1000) === 0)
}

/** The bits of the group stand for all whom a list of rights (ACL) names, where there is one. */
function letsOthersWrite(path: string, gid: number): boolean {
  const [bits = ''] = (spawnSync('ls', ['-ld', path], { encoding: 'utf8' }).stdout ?? '').split(' ')
  if (!bits.endsWith('+')) return !isOwnGroup(gid)
  const { status, stdout } = spawnSync('getfacl', ['-cpn', path], { encoding: 'utf8' })
  if (status !== 0) return true // nobody can tell whom it names
  return [...stdout.matchAll(/^(user|group):(\d*):.w/gm)].some(([, kind, id]) => {
    if (kind === 'group') return !isOwnGroup(id === '' ? gid : Number(id))
    return !['', '0', String(process.getuid!())].includes(id!)
  })
}

const ownGroups = new Map<number, boolean>()

/** Many systems give each user a group of his own, and let it write to all that he makes. */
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

/** Also of users and groups that a server keeps. */
function entryOf(list: 'passwd' | 'group', id: number): string[] {
  return (spawnSync('getent', [list, String(id)], { encoding: 'utf8' }).stdout ?? '').trim().split(':')
}
