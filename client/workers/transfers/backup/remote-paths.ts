import { normalizePath, sanitizeScriptText } from '#shared/paths.ts'

/** Paths that are another file's to the service, which knows a folder "a." as "a", and "alert(1)" as "alert（1)". */
export class RemotePaths {
  /** By the path that the service knows: whose it is. */
  private readonly owners = new Map<string, string>()
  private readonly folders = new Map<string, string>()

  /** The other file for which the service would take this one. `isThere` tells whether one still counts. */
  claim(key: string, isThere: (key: string) => boolean): string | undefined {
    const path = this.toRemote(key)
    // Hardly any file has another path there.
    if (path === key && this.owners.size === 0) return undefined
    const owner = this.owners.get(path)
    const other = owner ?? path
    if (other !== key && isThere(other)) return other
    if (owner !== undefined || path !== key) this.owners.set(path, key)
    return undefined
  }

  private toRemote(key: string): string {
    const end = key.lastIndexOf('/')
    const name = key.slice(end + 1)
    const remoteName = /[(<]/.test(name) ? sanitizeScriptText(name) : name
    if (end < 0) return remoteName
    const dir = key.slice(0, end)
    let remote = this.folders.get(dir)
    if (remote === undefined) {
      remote = normalizePath(dir)
      this.folders.set(dir, remote)
    }
    return remote === dir && remoteName === name ? key : `${remote}/${remoteName}`
  }
}
