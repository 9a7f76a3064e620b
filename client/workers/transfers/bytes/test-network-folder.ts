import { open } from 'node:fs/promises'
import type { FilePort } from './types.ts'

/** Behaves like a network folder in which files can only be written from their beginning to their end. */
export function openFilePort(): FilePort {
  return {
    async open(path, flags) {
      if (flags !== 'r+') return open(path, flags)
      await (await open(path)).close()
      throw Object.assign(new Error('ENOTSUP: operation not supported on socket, open'), { code: 'ENOTSUP' })
    },
  }
}
