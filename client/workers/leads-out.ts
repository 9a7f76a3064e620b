import { realpathSync } from 'node:fs'
import { sep } from 'node:path'

/** The error code for a link that isn't uploaded, since its target lies outside the uploaded folder. */
export const LEADS_OUT = 'ELEADSOUT'

/**
 * Whether an entry of a folder is a link to a place outside. Through such a link, the user's private files could be
 * uploaded unnoticed. Throws if nothing is there.
 */
export function leadsOut(folder: string, path: string): boolean {
  const inside = realpathSync.native(folder)
  const target = realpathSync.native(path)
  return target !== inside && !target.startsWith(inside.endsWith(sep) ? inside : inside + sep)
}
