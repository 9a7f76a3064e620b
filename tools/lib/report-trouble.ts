import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { type ParseArgsConfig, parseArgs } from 'node:util'
import { versionsFolder } from '../../client/main/updates/versions.ts'
import { DamagedRecords } from '../../cloud/core/database.ts'
import { findOpening } from './open-folders.ts'
import { root } from './processes.ts'

const SQLITE = { readOnly: 8, damaged: 11, full: 13, cantOpen: 14 }

/** Prints what is wrong with a mistyped option, without a stack. */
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

/**
 * From now on, an uncaught error ends the program. If the user can fix the cause, such as a full disk, one sentence is
 * printed. Other errors are printed with their stack.
 */
export function reportTrouble(dataDir: string): void {
  process.on('uncaughtException', error => {
    console.error(sentence(error, dataDir) ?? error)
    process.exit(1)
  })
}

function sentence(
  error: Error & { code?: string; errcode?: number; path?: string; syscall?: string },
  dataDir: string,
): string | undefined {
  const { code = '', errcode = 0, path = '', syscall } = error
  const sqlite = errcode & 0xff
  if (code === 'ENOSPC' || sqlite === SQLITE.full) {
    return `The disk is full, so nothing more can be stored in ${dataDir}. Make room, then start again.`
  }
  // Another client uses the folder, or the folder is damaged. The message says what to do.
  if (code === 'EBUSY' || code === 'DAMAGED') return error.message
  // Some damage is only found when the cloud reads that part of its records.
  if (sqlite === SQLITE.damaged) return new DamagedRecords(join(dataDir, 'cloud/records.sqlite')).message
  if (syscall === 'listen' || code === 'ERR_SOCKET_BAD_PORT') {
    return `The port can't be used: ${error.message.replace(/\.$/, '')}. Choose another one with --port.`
  }
  const isRefused = ['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EISDIR', 'EEXIST'].includes(code)
  if (isRefused && path.startsWith(root) && !path.startsWith(dataDir)) {
    return `The folder of the program can't be used: ${error.message}. ${giveBack(root)}`
  }
  if (isRefused || sqlite === SQLITE.readOnly || sqlite === SQLITE.cantOpen) {
    return `The data folder ${dataDir} can't be used: ${error.message}. Choose another one with --data.`
  }
  return undefined
}

/**
 * The parts of the data folder whose files are checked. Caches and the drive's files are left out, since checking so
 * many files would take too long.
 */
const LOOKED_AT = ['', 'start', 'cloud', 'transfers', 'browser']

/**
 * Makes sure that the user can read and write the client's files, or ends the program. Otherwise, the client would
 * replace settings that it can't read.
 */
export function claimFiles(dataDir: string, program = root): void {
  const isInProgram = dataDir.startsWith(program)
  // Files in a folder that is closed to us look as if they weren't there. So the folder above is checked as well.
  const above = isInProgram ? [dirname(dataDir)] : []
  const folders = [...above, ...LOOKED_AT.map(name => join(dataDir, name))].filter(existsSync)
  const files = folders
    .filter(isUsable)
    .flatMap(folder => readdirSync(folder).map(name => join(folder, name)))
  const barred = [...folders, ...files].filter(path => !isUsable(path))
  // It only matters who owns a file if the user can't read or write it. On many disks, all files belong to another
  // user, but everybody may use them.
  const foreign = barred.find(path => statSync(path).uid !== process.getuid?.())
  if (foreign !== undefined) {
    // The advice contains a command that makes the user the owner of the folder. In a folder of the system, this
    // command would do damage.
    const isOurs =
      isInProgram || dataDir.startsWith(join(homedir(), '/')) || existsSync(join(dataDir, 'cloud'))
    const advice = isOurs
      ? `perhaps since a start with sudo. ${giveBack(isInProgram ? program : dataDir)}`
      : 'so the client can keep nothing there. Choose another folder with --data.'
    console.error(`${foreign} belongs to another user, ${advice}`)
    process.exit(1)
  }
  if (barred.length > 0) spawnSync('chmod', ['-R', 'u+rwX', dataDir])
  refuseOpenFolder(dataDir, program)
}

/**
 * The client runs updates from the data folder. So anybody who can put an update there could do everything that this
 * user may do.
 */
function refuseOpenFolder(dataDir: string, program: string): void {
  const versions = versionsFolder(dataDir)
  mkdirSync(versions, { recursive: true, mode: 0o700 })
  const updates = readdirSync(versions).map(name => join(versions, name))
  const opening = findOpening(dataDir, versions, ...updates)
  // If other users can change the program itself, a safe data folder protects nothing. So the client starts anyway.
  if (opening === undefined || findOpening(program) !== undefined) return
  const elsewhere = existsSync(join(dataDir, 'cloud'))
    ? `Move ${dataDir} to a folder that only you can change, and name it with --data`
    : 'Choose another folder with --data'
  console.error(
    `Other users can change ${opening}, so what they like could be run as a newer version of the client. ${elsewhere}, or look what is there and take that right from them: chmod go-w "${opening}"`,
  )
  process.exit(1)
}

function isUsable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK | constants.W_OK)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}

function giveBack(folder: string): string {
  return `Take it back, then start again: sudo chown -R ${process.getuid?.()} "${folder}"`
}
