import { setTimeout as wait } from 'node:timers/promises'
import { Bridge, type BridgeOwner } from './bridge.ts'
import type { Browser, OpenedPage, PageFate, Place } from './browser.ts'
import type { Desktop, DesktopWindow } from './x11.ts'

/** How long a window manager may take to minimise, maximise or bring back a window. */
const STATE_MS = 1000
/** How long a page may take to draw itself before its window is seen all the same. */
const PAINT_MS = 300

type WindowState = 'normal' | 'minimized' | 'maximized'

interface Opening {
  readonly browser: Browser
  readonly desktop: Desktop | null
  readonly url: string
  readonly place: Place
  /** Else it has no shape until it gets one. */
  readonly isSeen: boolean
  /** Of its first page. */
  readonly loaded: Promise<void>
  readonly owner: BridgeOwner
  readonly fate: PageFate
  /** Called before its page loads. */
  prepare(opened: OpenedWindow): void
}

/** The browser's window around one of our pages, and what the desktop can do with it. It goes with its browser. */
export class OpenedWindow {
  readonly bridge: Bridge
  readonly targetId: string
  private readonly parts: Opening
  /** By which the display knows it, if that is clear. */
  private readonly desktopId: Promise<number | null>
  private browserId: Promise<number> | null = null
  private found: Promise<DesktopWindow | null> | null = null
  private changes = 0
  private lastChange: Promise<unknown> = Promise.resolve()
  /** What the desktop was told. */
  private skipsTaskbar = false

  static async open(parts: Opening): Promise<void> {
    const { browser, desktop, url, place, fate } = parts
    const opened = await desktop?.opening(browser.program.pid, parts.isSeen)
    const desktopId = Promise.withResolvers<number | null>()
    const prepare = (page: OpenedPage) => parts.prepare(new OpenedWindow(parts, page, desktopId.promise))
    const opening = browser.openPage(url, place, prepare, fate)
    await opening.finally(() => desktopId.resolve(opened?.() ?? null))
  }

  private constructor(parts: Opening, { session, targetId }: OpenedPage, desktopId: Promise<number | null>) {
    this.parts = parts
    this.targetId = targetId
    this.desktopId = desktopId
    this.bridge = new Bridge(session, targetId, parts.owner)
  }

  /** Its state is on the way to another one; what the page tells meanwhile will not last. */
  get isChanging(): boolean {
    return this.changes > 0
  }

  async state(): Promise<string> {
    const { session } = this.parts.browser
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId: await this.windowId() })
    return bounds.windowState
  }

  /** One after the other, as they were called for. */
  setState(windowState: WindowState): Promise<void> {
    return this.changing(() => {
      const change = this.lastChange.then(() => this.changeState(windowState))
      this.lastChange = change.catch(() => {}) // whoever called for it hears of it
      return change
    })
  }

  /** Brings it back. The browser maximises no minimised window, so one that was maximised takes two steps. */
  unveil(isMaximized: () => boolean): Promise<void> {
    return this.changing(async () => {
      await this.setState('normal')
      if (isMaximized()) await this.setState('maximized')
    })
  }

  async set(bounds: object): Promise<void> {
    const { session } = this.parts.browser
    await session.send('Browser.setWindowBounds', { windowId: await this.windowId(), bounds })
  }

  /** The page has drawn itself since it appeared; a busy one isn't waited for. */
  async painted(): Promise<void> {
    const twoFrames = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))'
    const painted = this.bridge.run(twoFrames)
    await Promise.race([painted, wait(PAINT_MS, null, { ref: false })]).catch(() => {})
  }

  async skipTaskbar(isWanted: () => boolean): Promise<void> {
    const desktop = await this.onDesktop()
    const skips = isWanted()
    if (!desktop || skips === this.skipsTaskbar) return
    this.skipsTaskbar = skips
    await desktop.set('skip_taskbar', skips)
  }

  /** Over the tiles, where there are some; it is taken away for it, and has to be shown again. */
  async float(): Promise<void> {
    const desktop = await this.onDesktop()
    await desktop?.setThere(false)
    await desktop?.float()
  }

  /** null where no window manager can be asked. */
  onDesktop(): Promise<DesktopWindow | null> {
    this.found ??= this.findOnDesktop()
    return this.found
  }

  close(): void {
    this.parts.browser.session.tell('Target.closeTarget', { targetId: this.targetId })
  }

  async openDevTools(): Promise<void> {
    await this.parts.browser.session.send('Target.openDevTools', { targetId: this.targetId })
  }

  private async changing(change: () => Promise<void>): Promise<void> {
    this.changes++
    try {
      await change()
    } finally {
      this.changes--
    }
  }

  /** The browser asks the window manager for it, and refuses whatever needs the new state until that has answered. */
  private async changeState(windowState: WindowState): Promise<void> {
    if (this.parts.desktop?.laysTiles) {
      await (await this.onDesktop())?.setThere(windowState !== 'minimized')
      if (windowState === 'minimized') return
    }
    const before = await this.state()
    await this.set({ windowState })
    const end = performance.now() + STATE_MS
    while (before !== windowState && performance.now() < end && (await this.state()) === before) {
      await wait(5)
    }
  }

  private async findOnDesktop(): Promise<DesktopWindow | null> {
    const { browser, desktop, loaded } = this.parts
    if (!desktop) return null
    const id = await this.desktopId
    if (id === null) await loaded
    return desktop.find(id ?? (title => this.bridge.run(markTitle(title))), await browser.scale())
  }

  /** By which the browser knows it. */
  private windowId(): Promise<number> {
    this.browserId ??= this.parts.browser.session
      .send('Browser.getWindowForTarget', { targetId: this.targetId })
      .then(({ windowId }) => windowId)
    return this.browserId
  }
}

/** Gives the page a title for a moment, or its own one back, also one that it got meanwhile. */
function markTitle(title: string | null): string {
  if (title === null)
    return 'if (document.title === globalThis.shellMark) document.title = globalThis.shellTitle'
  const mark = JSON.stringify(title)
  return `if (document.title !== ${mark}) globalThis.shellTitle = document.title; globalThis.shellMark = document.title = ${mark}`
}
