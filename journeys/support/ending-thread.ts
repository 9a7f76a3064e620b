import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Makes threads crash, so that tests can see what happens then. A thread that computes the hash of a file crashes when
 * it tries to open the file. `lives` contains the number of crashes that are still to come. After the last crash, all
 * threads work.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
