import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Opens files of this machine. The first threads that open a file for hashing end at that moment, so that a test can
 * see the effect. `lives` is the number of these threads.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
