import type { AppSource } from '../enumeration.ts'

/** Start data of a window that saves links. Only one of `url`, `fid` and `path` is given. */
export interface ResourceOpenData {
  readonly url?: string
  /** A torrent of the drive. */
  readonly fid?: string
  /** A torrent on this computer. */
  readonly path?: string
  readonly source: AppSource
}
