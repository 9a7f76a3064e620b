import { open } from 'node:fs/promises'
import type { FilePort } from './types.ts'

/**
 * Behaves like a network folder whose disk is full for a moment. When `room` bytes were written, the next write gets lost.
 * This is only reported when the file is closed.
 */
export function openFilePort(room: Int32Array): FilePort {
  return {
    async open(path, flags) {
      const file = await open(path, flags)
      let hasLost = false
      return {
        read: (...place) => file.read(...place),
        async write(buffer, offset, length, position) {
          const left = Atomics.sub(room, 0, length)
          if (left < 0 || left >= length) return file.write(buffer, offset, length, position)
          hasLost = true
          return { bytesWritten: length }
        },
        stat: options => file.stat(options),
        truncate: length => file.truncate(length),
        async close() {
          await file.close()
          if (hasLost) throw Object.assign(new Error('EIO: i/o error, close'), { code: 'EIO' })
        },
      }
    },
  }
}
