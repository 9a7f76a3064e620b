import { open } from 'node:fs/promises'
import { workerData } from 'node:worker_threads'

/** Files of this machine, but the first hashing threads to open one end over it, as many as `lives` says. */
export function openFilePort(lives: Int32Array) {
  return {
    open(path: string, flags: string) {
      if ('algorithm' in workerData && Atomics.sub(lives, 0, 1) > 0) process.exit(1)
      return open(path, flags)
    },
  }
}
