import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/**
 * Lets tests see what happens when threads crash. A thread that computes the hash of a file ends as soon as it opens
 * the file. `lives` contains how many more threads will end in this way; all later ones work.
 */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
