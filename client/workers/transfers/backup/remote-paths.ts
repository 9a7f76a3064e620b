import { normalizePath } from '#shared/paths.ts'

/** Paths that are another file's to the service, which knows a folder "a." as "a". */
export class RemotePaths {
  /** By the path that the service knows: whose it is. */
  private readonly owners = new Map<string, string>()
  private readonly folders = new Map<string, string>()

  /** The other file for which the service would take this one. `isThere` tells whether one still counts. */
  claim(key: string, isThere: (key: string) => boolean): string | undefined {
    const end = key.lastIndexOf('/')
    if (end < 0) return undefined
    const dir = key.slice(0, end)
    let remote = this.folders.get(dir)
    if (remote === undefined) {
      remote = normalizePath(dir)
      this.folders.set(dir, remote)
    }
    // Hardly any folder has another name there.
    if (remote === dir && this.owners.size === 0) return undefined
    const path = `${remote}${key.slice(end)}`
    const owner = this.owners.get(path)
    const other = owner ?? path
    if (other !== key && isThere(other)) return other
    if (owner !== undefined || remote !== dir) this.owners.set(path, key)
    return undefined
  }
}
