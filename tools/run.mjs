// Every command of package.json begins here, on whatever Node.js the machine has. It installs what is missing,
// then runs the TypeScript of the other tools as it is, by the pinned Node.js.
import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, realpathSync } from 'node:fs'
import module from 'node:module'
import { delimiter, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const windows = process.platform === 'win32'
// Each system has a package of its own, so that the lock file guards the program by its checksum.
const node = join(root, 'node_modules', `node-${process.platform}-${process.arch}`, 'bin/node')
const NEEDS_BROWSER = ['start', 'test', 'pictures', 'gallery', 'bench']
/** The screen that tests bring along, and who manages its windows. */
const SCREEN = { Xvfb: 'xvfb', openbox: 'openbox', xdotool: 'xdotool', wmctrl: 'wmctrl' }
const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

const [command, ...args] = process.argv.slice(2)
const script = join(root, 'tools', `${command}.ts`)
if (!command || !existsSync(script)) {
  console.error(`There is no command "${command}"; package.json lists them.`)
  process.exit(2)
}

if (!packagesAreThere()) {
  console.log('Installing the packages …')
  const code = await run(
    [windows ? 'npm.cmd' : 'npm', 'ci', '--no-fund', '--no-audit', '--loglevel=error', '--fetch-retries=5'],
    root,
  )
  if (code !== 0) fail('The packages could not be installed; npm says why above.')
}
await installSystemPackages()

// Folders that the user names are meant from where he is.
const folder = command === 'start' || command === 'cloud' ? (process.env.INIT_CWD ?? root) : root
// Modules that were compiled once load in half the time, in each process and thread.
process.env.NODE_COMPILE_CACHE ??= join(root, 'dist', 'code-cache')
if (command === 'start' && isPinned()) {
  // A second Node.js would cost each start a tenth of a second.
  module.enableCompileCache(process.env.NODE_COMPILE_CACHE)
  process.argv = [node, script, ...args]
  process.chdir(folder)
  await import(pathToFileURL(script).href)
} else {
  process.exit(await run([node, '--disable-warning=ExperimentalWarning', script, ...args], folder))
}

/** npm finds it first, unless it has only just installed it. */
function isPinned() {
  return process.execPath === realpathSync(node)
}

/**
 * Compares what is wanted with the list that npm keeps of what it installed, so that packages installed by hand or by
 * another npm count too. Packages for other systems are missing there by right.
 */
function packagesAreThere() {
  try {
    const read = file => JSON.parse(readFileSync(join(root, file), 'utf8')).packages
    const wanted = read('package-lock.json')
    const installed = read('node_modules/.package-lock.json')
    return (
      existsSync(node) &&
      Object.entries(wanted).every(([path, { version, optional }]) => {
        if (path === '') return true
        return installed[path] ? installed[path].version === version : optional
      })
    )
  } catch {
    return false
  }
}

/**
 * Without a library that bare systems lack, the pinned Node.js can't run. Chromium shows the windows, the font their
 * texts; two small tools hide windows from the task bar, and come along when something else is installed.
 */
async function installSystemPackages() {
  if (process.platform !== 'linux') return
  const vital = []
  const useful = []
  if (!isPinned() && spawnSync(node, ['--version']).status !== 0) vital.push('libatomic1')
  if (NEEDS_BROWSER.includes(command)) {
    if (!BROWSERS.some(isOnPath)) vital.push('chromium')
    // The list of fonts takes longer than all the other looks together, so it is only asked for a missing font.
    if (!existsSync('/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc') && !hasChineseFont()) {
      // Names of files hold more than letters.
      useful.push('fonts-noto-cjk', 'fonts-noto-color-emoji')
    }
  }
  const screen = Object.keys(SCREEN).filter(program => !isOnPath(program))
  if (command === 'test') useful.push(...screen.map(program => SCREEN[program]))
  const missing = [...vital, ...useful]
  if (missing.length === 0) return
  const tools = NEEDS_BROWSER.includes(command) ? ['xdotool', 'wmctrl'].filter(name => !isOnPath(name)) : []
  if (await install([...new Set([...missing, ...tools])])) return

  const advice = isOnPath('apt-get')
    ? `sudo apt-get install ${missing.join(' ')}`
    : `your package manager; Debian calls them ${missing.join(', ')}`
  if (vital.length > 0) fail(`${vital.join(' and ')} must be installed first, with ${advice}`)
  if (useful.includes('fonts-noto-cjk'))
    console.warn('There is no Chinese font, so texts will show as boxes.')
  if (command === 'test' && screen.length > 0)
    console.warn(`Tests that need ${screen.join(', ')} are skipped.`)
  console.warn(`To mend it, install with ${advice}`)
}

async function install(packages) {
  const right =
    process.getuid() === 0 ? [] : spawnSync('sudo', ['-n', 'true']).status === 0 ? ['sudo', '-n'] : null
  if (!isOnPath('apt-get') || !right) return false
  console.log(`Installing ${packages.join(', ')} …`)
  const quiet = ['-qq', '-o', 'DPkg::Lock::Timeout=300', '-o', 'Acquire::Retries=3']
  const apt = [...right, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', ...quiet]
  // A list that can't be brought up to date may still name the packages.
  await run([...apt, 'update'], root)
  // Without it the menus of films speak English. Some systems have its words in the browser's own package.
  const words = 'chromium-l10n'
  if (packages.includes('chromium') && spawnSync('apt-cache', ['show', words]).status === 0)
    packages.push(words)
  return (await run([...apt, 'install', '-y', '--no-install-recommends', ...packages], root)) === 0
}

function isOnPath(name) {
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, name), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

function hasChineseFont() {
  const { stdout } = spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' })
  return Boolean(stdout?.trim())
}

function fail(message) {
  console.error(message)
  process.exit(1)
}

/** Signals reach the child as well: it ends first, in its own order, and this process after it. */
function run([program, ...programArgs], cwd) {
  const child = spawn(program, programArgs, { cwd, stdio: 'inherit', shell: program.endsWith('.cmd') })
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  const pass = signal => child.kill(signal)
  for (const signal of signals) process.on(signal, pass)
  return new Promise(done => {
    const end = code => {
      for (const signal of signals) process.off(signal, pass)
      done(code)
    }
    child.on('error', error => {
      console.error(error.message)
      end(1)
    })
    child.on('exit', (code, signal) => end(code ?? (signal ? 1 : 0)))
  })
}
