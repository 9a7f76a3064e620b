import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Makes threads crash that compute the hash of a file: each of them ends as soon as it opens the file. `lives` contains
 * how many threads will still crash.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
