import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Makes a thread crash when it opens a file to compute the file's hash. `lives[0]` is the number of crashes that are
 * still to come.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
