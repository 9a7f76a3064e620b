import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Opens files of this machine. The first `lives` threads that open a file for hashing end at once, as if they had
 * crashed.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
