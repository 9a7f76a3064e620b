import { open } from 'node:fs/promises'
import type { FilePort } from './types.ts'

/** Behaves like an exFAT stick, which has no hard links and stores times less exactly. */
export function openFilePort(): FilePort {
  return { isSimple: true, open: (path, flags) => open(path, flags) }
}
