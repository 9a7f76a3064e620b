import { realpathSync } from 'node:fs'
import { sep } from 'node:path'

/** Why something was left out. */
export const LEADS_OUT = 'ELEADSOUT'

/**
 * Whether what stands in a folder is a link to somewhere else. A folder that somebody has sent may hold one to the user's
 * own keys, which would go up with it. Fails where there is nothing.
 */
export function leadsOut(folder: string, path: string): boolean {
  const inside = realpathSync.native(folder)
  const target = realpathSync.native(path)
  return target !== inside && !target.startsWith(inside.endsWith(sep) ? inside : inside + sep)
}
