import { realpathSync } from 'node:fs'
import { sep } from 'node:path'

/** The error code for a link that isn't uploaded, since its target lies outside the uploaded folder. */
export const LEADS_OUT = 'ELEADSOUT'

/**
 * Whether an entry of a folder is a link to somewhere else. A folder from somebody else may contain a link to the
 * user's own keys, which would then be uploaded with it. Throws if nothing is there.
 */
export function leadsOut(folder: string, path: string): boolean {
  const inside = realpathSync.native(folder)
  const target = realpathSync.native(path)
  return target !== inside && !target.startsWith(inside.endsWith(sep) ? inside : inside + sep)
}
