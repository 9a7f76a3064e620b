import { existsSync, renameSync, statSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'

export const CORRUPT = 11
const CANT_OPEN = 14
const UNREADABLE = [CORRUPT, 26] // and SQLITE_NOTADB

/**
 * A file that is broken, even if only in parts, is put aside, and so is a folder in its place: without what it held the
 * user can still go on.
 */
export function openReadable<T>(file: string, open: () => T, tell: (error: unknown) => void): T {
  try {
    return open()
  } catch (error) {
    const isFolder = codeOf(error) === CANT_OPEN && statSync(file, { throwIfNoEntry: false })?.isDirectory()
    if (!isBroken(error) && !isFolder) throw error
    tell(error)
    putAside(file)
    return open()
  }
}

const codeOf = (error: unknown) => (error as { errcode?: number }).errcode! & 0xff

export const isBroken = (error: unknown) => UNREADABLE.includes(codeOf(error))

export function putAside(file: string): void {
  const aside = `${file}.unreadable-${Date.now()}`
  // What its log still holds would be written into the new one.
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) renameSync(file + part, aside + part)
}

/** Otherwise whoever comes to the broken part would fail, at every start. */
export function checkWhole(db: DatabaseSync): void {
  const { quick_check: state } = db.prepare('PRAGMA quick_check(1)').get() as { quick_check: string }
  if (state !== 'ok') throw Object.assign(new Error(state), { errcode: CORRUPT })
}
