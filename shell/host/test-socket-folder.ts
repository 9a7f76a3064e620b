import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { SOCKETS } from './x11-display.ts'

/** Creates the folder for the sockets of displays. Usually the X server does this when it starts for the first time. */
export function createSocketFolder(): void {
  if (existsSync(SOCKETS)) return
  mkdirSync(SOCKETS, { recursive: true }) // no error if another test has just created the folder
  chmodSync(SOCKETS, 0o1777)
}
