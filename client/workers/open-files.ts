import { existsSync } from 'node:fs'

/**
 * On Linux, the path "/proc/self/fd/7" leads to the open file or folder with the number 7, even after it was renamed or
 * replaced.
 */
export const OPEN_FILES = '/proc/self/fd'
export const hasOpenFiles = existsSync(OPEN_FILES)
