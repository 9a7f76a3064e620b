import { lstatSync, readlinkSync, realpathSync, type Stats, statSync } from 'node:fs'
import { dirname, isAbsolute, join, sep } from 'node:path'

/**
 * Returns the path without symbolic links. Returns undefined if another user has created one of the links, or could
 * exchange it: the path may then lead to any folder. Throws if nothing is there.
 */
export function followOwnLinks(path: string): string | undefined {
  statSync(path) // Also throws if a link leads back to itself.
  let place: string = sep
  const steps = path.split(sep)
  for (let step = steps.shift(); step !== undefined; step = steps.shift()) {
    const next = join(place, step)
    if (!lstatSync(next).isSymbolicLink()) place = next
    else if (isStrangersLink(next)) return undefined
    else {
      const target = readlinkSync(next)
      steps.unshift(...target.split(sep))
      if (isAbsolute(target)) place = sep
    }
  }
  return place
}

/** Whether another user has created the symbolic link at this path, or could exchange it in the next moment. */
export function isStrangersLink(path: string): boolean {
  const folder = realpathSync.native(dirname(path))
  const state = statSync(folder)
  return !isOurs(lstatSync(path)) || !isOurs(state) || (isShared(state) && canOthersReach(folder))
}

function isOurs({ uid }: Stats): boolean {
  return uid === 0 || uid === process.getuid?.()
}

/**
 * Whether other users may exchange what lies in the folder. The user's own group doesn't count: on many systems, nobody
 * else belongs to it.
 */
function isShared({ mode, gid }: Stats): boolean {
  // In folders like /tmp, users can only move their own files.
  if ((mode & 0o1000) !== 0) return false
  return (mode & 0o002) !== 0 || ((mode & 0o020) !== 0 && gid !== process.getgid?.())
}

/**
 * Whether other users can open the folder. On many external disks, everybody may change every folder. But the folder
 * with the disk, such as /run/media/li, is closed to other users. So are many home folders.
 */
function canOthersReach(folder: string): boolean {
  const { mode, gid } = statSync(folder)
  const isGroupOurs = gid === 0 || gid === process.getgid?.()
  if ((mode & 0o001) === 0 && ((mode & 0o010) === 0 || isGroupOurs)) return false
  return folder === sep || canOthersReach(dirname(folder))
}
