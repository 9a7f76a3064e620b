import { open } from 'node:fs/promises'
import type { FilePort, PortFile } from './types.ts'

/** A disk for tests that can get full. `room` contains the number of free bytes, and each write reduces it. */
export function openFilePort(room: Int32Array): FilePort {
  return {
    async open(path, flags) {
      const file = await open(path, flags)
      const write: PortFile['write'] = async (buffer, offset, length, position) => {
        if (Atomics.sub(room, 0, length) >= length) return file.write(buffer, offset, length, position)
        Atomics.store(room, 0, 0)
        throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
      }
      return {
        read: (...place) => file.read(...place),
        write,
        stat: options => file.stat(options),
        truncate: length => file.truncate(length),
        close: () => file.close(),
      }
    },
  }
}
