import { mkdir, open, readFile, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Cookie } from '../types.ts'
import type { Log } from './log.ts'

/** The cookies of a former run. A file that can't be read is put aside: a login may still be rescued from it. */
export async function readCookies(path: string, log: Log): Promise<Cookie[]> {
  try {
    const { cookies } = JSON.parse(await readFile(path, 'utf8'))
    if (!Array.isArray(cookies) || !cookies.every(isCookie)) throw new Error('it contains no list of cookies')
    return cookies
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    const aside = `${path}.unreadable-${Date.now()}`
    await rename(path, aside)
    // The message of a syntax error isn't logged, since it quotes the file, which may contain a login.
    const reason = error instanceof SyntaxError ? 'no valid JSON' : (error as Error).message
    log('error', `The cookies could not be read (${reason}); the file is now ${aside}`)
    return []
  }
}

/** Cookies without an expiry date last only until the client ends. */
export async function writeCookies(path: string, cookies: readonly Cookie[]): Promise<void> {
  const lasting = cookies.filter(cookie => cookie.expirationDate !== undefined)
  const fresh = `${path}.new`
  await mkdir(dirname(path), { recursive: true })
  const file = await open(fresh, 'w', 0o600)
  try {
    await file.chmod(0o600)
    await file.writeFile(JSON.stringify({ cookies: lasting }))
    // Without `sync`, a power cut could leave an empty file in place of the saved cookies.
    await file.sync()
  } finally {
    await file.close()
  }
  await rename(fresh, path)
}

function isCookie(value: Partial<Cookie> | null): value is Cookie {
  return (
    typeof value?.name === 'string' &&
    typeof value.value === 'string' &&
    typeof value.domain === 'string' &&
    typeof value.path === 'string' &&
    typeof value.secure === 'boolean' &&
    typeof value.httpOnly === 'boolean' &&
    typeof value.expirationDate === 'number'
  )
}
