import type { AppSource } from '../enumeration.ts'

/** Start data of a window that saves links. Only one of `url`, `fid` and `path` is given. */
export interface ResourceOpenData {
  readonly url?: string
  /** Id of a torrent file in the drive. */
  readonly fid?: string
  /** Path of a torrent file on this computer. */
  readonly path?: string
  readonly source: AppSource
}
