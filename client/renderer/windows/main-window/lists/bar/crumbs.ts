import { type EFileTypeKey, FILE_TYPE_NAMES } from '#shared/file-types/keys.ts'
import { spelledName } from '#shared/formats/texts.ts'
import { EListType, ROUTE_NAV_NAMES } from '#shared/navigation/lists.ts'
import { getFileLevelFromPath } from '../../../../store/lists/list-route.ts'

export interface Crumb {
  readonly name: string
  readonly path: string
  /** The folder that takes what is dropped here. */
  readonly fid?: string
}

/** The way to the folder on screen, from the list down. */
export function crumbsOf(pathname: string): Crumb[] {
  const [, section, type = EListType.ALL, ...folders] = pathname.split('/')
  const start = `/${section}/${type}`
  const isDrive = type === EListType.ALL
  const root = { name: ROUTE_NAV_NAMES[`/${type}`] ?? type, path: start, ...(isDrive && { fid: '0' }) }
  const [kind = ''] = folders
  // A record or series has no name, and the folders in it are its own matter.
  if (type === EListType.RECENT && Object.hasOwn(FILE_TYPE_NAMES, kind)) {
    const name = FILE_TYPE_NAMES[kind as EFileTypeKey]
    return [root, { name, path: `${start}/${folders.slice(0, 2).join('/')}` }]
  }
  return [
    root,
    ...folders.flatMap((folder, index) => {
      const [level] = getFileLevelFromPath(`/list/all/${folder}`)
      // Between the folders of a list that isn't the drive's own.
      if (!level || folder === 'staticdir') return []
      const path = `${start}/${folders.slice(0, index + 1).join('/')}`
      return { name: spelledName(level.title) || level.fid, path, fid: level.fid }
    }),
  ]
}

const ARROW_PX = 16

interface Fit {
  /** Only the first, "..." and the last are shown. */
  readonly isCollapsed: boolean
  /** The last is cut. */
  readonly isClipped: boolean
}

/** What of the crumbs has room. The last ones matter most, after the first. */
export function fitCrumbs(widths: readonly number[], room: number): Fit {
  const [first = 0, ...others] = widths
  let left = room - first
  let shown = 1
  for (const width of others.toReversed()) {
    left -= width + ARROW_PX
    if (left <= 0) break
    shown++
  }
  const isShort = shown < widths.length
  const isCollapsed = isShort && widths.length > 2
  const kept = first + others.slice(others.length - (shown - 1)).reduce((sum, width) => sum + width, 0)
  return { isCollapsed, isClipped: kept > room || (isShort && shown === 1) }
}
