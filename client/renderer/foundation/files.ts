import { SafeFiles } from '#shared/safe-files.ts'
import { shell } from '#shell/page'

/** Local files for screens: failures are answered, not thrown. */
export const safeFiles = new SafeFiles(shell.files)
