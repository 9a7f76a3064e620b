import { mkdir } from 'node:fs/promises'
import { ACCELERATORS_CHANNEL, type PageStart } from '../transport.ts'
import { encode } from '../wire.ts'
import { answerAsk } from './asks.ts'
import { Browser } from './browser.ts'
import { PageClipboard } from './clipboard.ts'
import { createDialogs, type DialogHost } from './dialogs.ts'
import { Events } from './emitter.ts'
import { fileOperations } from './files.ts'
import { createNetwork, type NetworkHost } from './network/index.ts'
import { PageServer } from './page-server.ts'
import { createSystem } from './system.ts'
import type { Caller, Shell, ShellAbilities, ShellOptions } from './types.ts'
import { WindowList } from './windows.ts'
import { openDesktop } from './x11.ts'
import { watchRightClicks } from './x11-clicks.ts'

export { BrowserError } from './browser-program.ts'
export { fileOperations } from './files.ts'
export { takeInstance } from './instance.ts'
export type * from './types.ts'

/** The shell's own pages; their calls never reach the client. */
const DIALOG_PAGES = 'shell/dialogs/'
const DIALOG_METHODS = 'dialogs.'

/** A browser that ends again and again is not started for ever. */
const RESTARTS = 5
const RESTARTS_WITHIN_MS = 60_000

export async function startShell(options: ShellOptions): Promise<Shell> {
  const log = options.log ?? (() => {})
  const { dataDir, name } = options
  const headless = options.headless || !hasDisplay()
  await mkdir(dataDir, { recursive: true, mode: 0o700 })

  const networkOptions = options.network ?? {}
  const networkReady = createNetwork({ dataDir, network: networkOptions, log })
  const systemReady = createSystem({ name, dataDir, log })
  const desktopReady = headless ? Promise.resolve(null) : openDesktop()
  // Each is awaited below; until then a failure of one must not count as unhandled.
  for (const part of [networkReady, systemReady, desktopReady]) part.catch(() => {})

  const events = new Events<{ 'browser-restarted': [] }>()
  let accelerators: readonly string[] = []
  let windows: WindowList | undefined
  let closing: Promise<void> | null = null

  const server = new PageServer({
    name,
    version: options.version,
    pageDirs: options.pageDirs,
    picture: async url => (await networkReady).picture(url),
    start: (windowId, viewId) => windows?.start(windowId, viewId) ?? null,
  })
  const pagesPort = await server.listen()

  let network: NetworkHost
  let system: Awaited<typeof systemReady>
  const startBrowser = () =>
    Browser.start(
      { dataDir, pagesPort, headless, debugPort: options.debugPort ?? false, network: networkOptions },
      url => {
        // A link that asked for a window with tabs.
        if (/^https?:/.test(url)) void system.openExternal(url).catch(error => log('warn', String(error)))
      },
    )
  let browser = startBrowser()
  const clipboard = new PageClipboard(() => browser)
  let dialogs: DialogHost
  let abilities: ShellAbilities

  try {
    network = await networkReady
    system = await systemReady
    const desktop = await desktopReady
    await browser
    abilities = {
      visibleWindows: !headless,
      transparentWindows: false,
      trayIcon: false,
      taskBarProgress: false,
      skipTaskBar: desktop !== null,
      alwaysOnTop: desktop !== null,
      powerEvents: system.powerEvents,
      fileManager: system.fileManager !== null,
    }
    windows = new WindowList({
      name,
      browser: () => browser,
      resolve: url => pageAddress(url, options.pageScheme, server),
      start: (caller): PageStart => ({
        windowId: caller.windowId,
        viewId: caller.viewId,
        record: encode(isDialogPage(caller) ? {} : options.startRecord(caller)),
        accelerators,
        privatePath: server.privatePath,
      }),
      startAddress: (windowId, viewId) => server.startAddress(windowId, viewId),
      call: (caller, method, args) => {
        if (isDialogPage(caller)) return dialogs.answer(caller, method, args)
        if (method.startsWith(DIALOG_METHODS)) throw new Error(`"${method}" is for the shell's own pages`)
        return options.answer(caller, method, args)
      },
      post: (caller, channel, args) => options.message?.(caller, channel, args),
      ask: (request, bridge) =>
        answerAsk(
          {
            files: fileOperations,
            clipboard,
            http: network.http,
            windows: windows!,
            system,
            pressAccelerator: accelerator => dialogs.pressAccelerator(accelerator),
          },
          request,
          bridge,
        ),
      keep: body => server.keep(body),
      log,
      desktop,
      visibleWindows: !headless,
    })
    dialogs = createDialogs({
      windows,
      system,
      name,
      fileManager: system.fileManager,
      acceleratorsChanged: list => {
        accelerators = list
        windows?.broadcast(ACCELERATORS_CHANNEL, list)
      },
    })
  } catch (error) {
    await close()
    throw error
  }

  const restarts: number[] = []
  const watch = (running: Browser) => {
    void running.program.exited.then(async words => {
      if (closing) return
      log('error', `Chromium has ended and is started again. ${words.trim().split('\n').at(-1) ?? ''}`)
      const now = Date.now()
      restarts.push(now)
      clipboard.reset()
      browser = startBrowser()
      browser.catch(() => {})
      windows?.lost()
      try {
        if (restarts.filter(time => now - time < RESTARTS_WITHIN_MS).length > RESTARTS) {
          throw new Error('Chromium ends again and again')
        }
        watch(await browser)
        await windows?.reopen()
        events.emit('browser-restarted')
      } catch (error) {
        log('error', String(error))
        await close()
      }
    })
  }
  watch(await browser)
  const clicks = headless
    ? null
    : watchRightClicks(
        async () => (await browser).program.pid,
        click => windows?.rightClicked(click),
      ).catch(error => log('warn', `Title areas have no menu: ${error}`))

  function close(): Promise<void> {
    closing ??= (async () => {
      const running = await browser.catch(() => null)
      await windows?.destroyAll()
      await running?.close()
      server.close()
      void clicks?.then(stop => stop?.())
      const parts = await Promise.allSettled([networkReady, systemReady])
      if (parts[0].status === 'fulfilled') await parts[0].value.close()
      if (parts[1].status === 'fulfilled') parts[1].value.close()
    })()
    return closing
  }

  return {
    abilities,
    windows,
    dialogs,
    clipboard,
    network,
    system,
    on: (event, listener) => events.on(event, listener),
    once: (event, listener) => events.once(event, listener),
    close,
  }
}

function hasDisplay(): boolean {
  if (process.platform !== 'linux') return true
  return Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY'])
}

function isDialogPage({ address }: Caller): boolean {
  return address.startsWith(DIALOG_PAGES)
}

/** "scheme://../renderer/index.html?a=1", "index.html?a=1" and "/index.html?a=1" are one page. */
async function pageAddress(url: string, scheme: string, server: PageServer): Promise<string> {
  const own = `${scheme}://`
  const path = url.startsWith(own) ? url.slice(own.length).replace(/^(\.\.?\/)*(renderer\/)?/, '') : url
  const address = path.replace(/^\/+/, '')
  const file = address.split(/[?#]/)[0]!
  if (
    /^[a-z][\w+.-]*:/i.test(file) ||
    !file.endsWith('.html') ||
    !(await server.has(`/${decodeURI(file)}`))
  ) {
    throw new Error(`The client has no page "${url}"`)
  }
  return address
}
