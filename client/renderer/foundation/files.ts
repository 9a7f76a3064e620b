import { SafeFiles } from '#shared/safe-files.ts'
import { shell } from '#shell/page'

/** Access to local files, for screens. The methods return failures instead of throwing them. */
export const safeFiles = new SafeFiles(shell.files)
