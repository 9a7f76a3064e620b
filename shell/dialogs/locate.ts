import { shell } from '#shell/page'
import type { FilesJob } from './jobs.ts'
import { isAbsolutePath, nameOf, parentOf, trimPath } from './paths.ts'

export interface Location {
  readonly folder: string
  /** What to select there. */
  readonly name: string | null
  /** The path that was asked for isn't there any more. */
  readonly missing: boolean
}

/** A network share whose server hangs would keep the dialog from showing, for hours. */
const PATIENCE_MS = 2000

/** The folder to show for a path: itself or, for a file and for all that is only to be shown, the one around it. */
export async function locate(path: string | null, job: FilesJob): Promise<Location> {
  const home = job.places[0]?.path ?? '/'
  if (!path || !isAbsolutePath(path)) return { folder: home, name: null, missing: false }
  const wanted = trimPath(path)
  const late = new Promise<null[]>(resolve => setTimeout(resolve, PATIENCE_MS, []))
  for (let at: string | null = wanted; at; at = parentOf(at)) {
    const [stat] = await Promise.race([shell.files.statMany([at]), late])
    if (!stat) continue
    const parent = parentOf(at)
    const inside = at !== wanted || !parent || (stat.isDirectory && job.purpose === 'pick')
    return inside
      ? { folder: at, name: null, missing: at !== wanted }
      : { folder: parent, name: nameOf(at), missing: false }
  }
  return { folder: home, name: null, missing: true }
}
