import { type ParseArgsConfig, parseArgs } from 'node:util'

const SQLITE = { readOnly: 8, full: 13, cantOpen: 14 }

/** A mistyped option is no fault of ours either. */
export function readOptions<const Config extends ParseArgsConfig>(
  config: Config,
): ReturnType<typeof parseArgs<Config>> {
  try {
    return parseArgs(config)
  } catch (error) {
    console.error((error as Error).message)
    process.exit(2)
  }
}

/** What the user can mend himself is told in a sentence; a fault of ours keeps its stack. */
export function tellTrouble(dataDir: string): void {
  process.on('uncaughtException', error => {
    console.error(sentence(error, dataDir) ?? error)
    process.exit(1)
  })
}

function sentence(error: Error & { code?: string; errcode?: number }, dataDir: string): string | undefined {
  const { code = '', errcode = 0 } = error
  const sqlite = errcode & 0xff
  if (code === 'ENOSPC' || sqlite === SQLITE.full) {
    return `The disk is full, so nothing more can be stored in ${dataDir}. Make room, then start again.`
  }
  // Another start works with the folder; its message says which.
  if (code === 'EBUSY') return error.message
  const isRefused = ['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST'].includes(code)
  if (isRefused || sqlite === SQLITE.readOnly || sqlite === SQLITE.cantOpen) {
    return `The data folder ${dataDir} can't be used: ${error.message}. Choose another one with --data.`
  }
  return undefined
}
