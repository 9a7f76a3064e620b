import { type ChildProcess, spawn } from 'node:child_process'
import { join, relative } from 'node:path'
import { type ClientVersion, takeVersion } from '../../client/main/updates/versions.ts'
import { pagesDir } from '../build-pages.ts'
import { root } from './processes.ts'

interface ClientRun {
  /** The data folder, into which the cloud writes its environment.json. */
  readonly dataDir: string
  /** Folders of built pages; the client's own by default. */
  readonly pageDirs?: readonly string[]
  /** Options of the client, and what the desktop would hand it: links and files to open. */
  readonly args?: readonly string[]
  readonly folder?: string
  /** The command by which the desktop starts the client together with the cloud, for example from its menu. */
  readonly startCommand?: readonly string[]
  /** The newest version by default. */
  readonly version?: ClientVersion
  /**
   * Resolves when the pages are built and the cloud's addresses are known. Until then, the client only loads its
   * modules.
   */
  readonly ready?: Promise<unknown>
}

/**
 * How many threads of the client access files. Each attempt to open a network drive that doesn't answer blocks one
 * thread. Node.js's usual four threads would soon all be blocked.
 */
const FILE_THREADS = 64
/**
 * The maximum number of memory areas ("arenas") that the C library creates for threads. Without this limit, the client
 * would grow by megabytes whenever new threads start.
 */
const MEMORY_ARENAS = 4

/** The client's process. It stores its unfinished work when it gets SIGTERM, or when its parent process ends. */
export function startClient(run: ClientRun): ChildProcess {
  const { dataDir, pageDirs = [pagesDir], args = [], folder, startCommand, ready } = run
  const { version = takeVersion(dataDir, root) } = run
  const options = ['--data', dataDir, ...pageDirs.flatMap(pages => ['--pages', pagesOf(version, pages)])]
  if (startCommand) options.push('--started-by', JSON.stringify(startCommand))
  // This option must be the last one: older versions don't know it, and read no further.
  if (ready) options.push('--await-starter')
  const node = [
    '--disable-warning=ExperimentalWarning',
    `--import=${import.meta.resolve('./end-with-starter.ts')}`,
  ]
  const client = spawn(
    process.execPath,
    [...node, join(version.folder, 'client/main/index.ts'), ...options, ...args],
    {
      cwd: folder,
      env: {
        ...process.env,
        UV_THREADPOOL_SIZE: String(FILE_THREADS),
        MALLOC_ARENA_MAX: String(MEMORY_ARENAS),
      },
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    },
  )
  // If the client is already ending, it can't get this message. Ignore that error.
  void ready?.then(() => client.connected && client.send('ready', () => {}))
  return client
}

/**
 * Returns the folder of pages for a version of the client. Each update brings its own copy of the client's pages. Other
 * pages, such as those for tests, are the same for all versions.
 */
function pagesOf({ folder, isUpdate }: ClientVersion, pages: string): string {
  return isUpdate && pages === pagesDir ? join(folder, relative(root, pagesDir)) : pages
}
