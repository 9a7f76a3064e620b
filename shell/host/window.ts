import { setTimeout as wait } from 'node:timers/promises'
import type { PageStart } from '../transport.ts'
import { type Ask, Bridge, type BridgeOwner, ORIGIN } from './bridge.ts'
import type { Browser, OpenedPage } from './browser.ts'
import { Events } from './emitter.ts'
import { findProcess } from './load.ts'
import type {
  Bounds,
  Caller,
  RoundedBox,
  ShellView,
  ShellWindow,
  ViewOptions,
  WindowEvents,
  WindowOptions,
} from './types.ts'
import { cssColor, PageView } from './views.ts'
import type { Desktop, DesktopWindow } from './x11.ts'
import type { ScreenClick } from './x11-clicks.ts'

const USUAL_SIZE = { width: 800, height: 600 }
/** So long a window manager may take to minimise, maximise or bring back a window. */
const STATE_MS = 1000
/** So long a page may take to draw itself before its window is seen all the same. */
const PAINT_MS = 300
/** The same for its first picture, which takes its files and a process. */
const FIRST_PICTURE_MS = 3000
/** What the browser draws around each page, in px. */
const EDGE = 4
/** Where nobody said how small a window may be. */
const LEAST_SIDE = 100

export interface WindowParts {
  readonly name: string
  /** By which pages and services know the client; foreign sites see the browser's own. */
  readonly userAgent: string | undefined
  /** Waits while the browser is being started again. */
  browser(): Promise<Browser>
  /** The path of a page, without a slash at its start; rejects when there is none. */
  resolve(url: string): Promise<string>
  start(caller: Caller): PageStart
  startAddress(windowId: number, viewId: number): string
  call(caller: Caller, method: string, args: unknown[]): unknown
  ask(request: Ask, bridge: Bridge): unknown
  post(caller: Caller, channel: string, args: unknown[]): void
  keep(body: string | Uint8Array): string
  /** A link of a page that asked for a window with tabs. */
  openOutside(url: string): void
  log: BridgeOwner['log']
  /** null without a display, or where the window manager can't be asked. */
  readonly desktop: Desktop | null
  readonly visibleWindows: boolean
  /** On its screen, and no larger than there is room if the user may size it. */
  place(options: WindowOptions, size: { width: number; height: number }): Promise<Bounds>
  nextViewId(): number
  focused(window: PageWindow): void
  hasFocus(window: PageWindow): boolean
  closed(window: PageWindow): void
}

type WindowState = 'normal' | 'minimized' | 'maximized'

interface PageState {
  visible: boolean
  focused: boolean
  maximized: boolean
  bounds: Bounds
}

export class PageWindow extends Events<WindowEvents> implements ShellWindow {
  readonly id: number
  readonly parent: ShellWindow | null
  readonly #parts: WindowParts
  readonly #options: WindowOptions
  readonly #views = new Map<number, PageView>()
  /** Between its bounds as others know them and those of the browser's window. */
  readonly #edge: number
  #url = ''
  #address = ''
  #bridge: Bridge | null = null
  #processId: number | null = null
  #targetId = ''
  #browserWindow: Promise<number> | null = null
  /** By which the display knows it, if that is clear. */
  #desktopId: Promise<number | null> = Promise.resolve(null)
  #desktopWindow: Promise<DesktopWindow | null> | null = null
  #loaded = Promise.withResolvers<void>()
  /** As it lies now, and where it goes back to after it was maximised. */
  #bounds: Bounds
  #normalBounds: Bounds
  #visible: boolean
  #minimized = false
  #maximized = false
  #beforeFullScreen: { readonly maximized: boolean } | null = null
  #fullScreenChange: Promise<void> = Promise.resolve()
  #dressed: Promise<void> = Promise.resolve()
  /** Until it has its own place, its page tells of the one that the browser had in mind. */
  #appearing = 0
  /** Changes of its state that are under way; what the page tells meanwhile will not last. */
  #changes = 0
  #lastChange: Promise<unknown> = Promise.resolve()
  #alwaysOnTop: boolean
  #skipTaskbar: boolean
  #outline: readonly RoundedBox[] = []
  #shaped: Promise<void> = Promise.resolve()
  #seen = true
  /** It has just appeared: until its page is drawn it would be a white box. */
  #isBlank = false
  #firstPicture = Promise.withResolvers<void>()
  #comesBack = false
  /** What the desktop was told. */
  #skipsTaskbar = false
  /** What the page said last; only its changes tell what the user did. */
  #pageVisible = false
  #pageFocused = false
  #focused = false
  #placed: boolean
  /** Where the user has drawn its edges to, until it lies there. */
  #drawn: Bounds | null = null
  #navigating = false
  #ending = false
  #destroyed = false

  constructor(id: number, options: WindowOptions, parts: WindowParts) {
    super()
    this.id = id
    this.parent = options.parent ?? null
    this.#parts = parts
    this.#edge = options.shaped && parts.desktop?.shapesWindows ? EDGE : 0
    this.#options = options
    this.#visible = options.show !== false
    this.#alwaysOnTop = options.alwaysOnTop ?? false
    this.#skipTaskbar = options.skipTaskbar ?? false
    this.#placed = options.x !== undefined && options.y !== undefined
    this.#bounds = grown(
      {
        x: options.x ?? 0,
        y: options.y ?? 0,
        width: Math.max(options.width ?? USUAL_SIZE.width, options.minWidth ?? 0),
        height: Math.max(options.height ?? USUAL_SIZE.height, options.minHeight ?? 0),
      },
      this.#edge,
    )
    this.#normalBounds = this.#bounds
    for (const change of ['maximize', 'unmaximize'] as const) this.on(change, () => void this.#shape())
  }

  get url(): string {
    return this.#url
  }

  /** Resolves when the page has loaded. */
  async load(url: string): Promise<void> {
    await this.begin(url)
    await this.#loaded.promise
  }

  /** Resolves when the page is on its way: listeners added now hear all of it. */
  async begin(url: string): Promise<void> {
    this.#refuseWhenDestroyed()
    const address = await this.#parts.resolve(url)
    this.#url = url
    this.#address = address
    if (!this.#bridge) return this.#create()
    this.#expectPage()
    const { session } = this.#bridge
    const { loaderId, errorText } = await session.send('Page.navigate', { url: `${ORIGIN}/${address}` })
    if (errorText) throw new Error(`${address} can't be loaded: ${errorText}`)
    // Only the part after "#" differs: the document stays.
    if (!loaderId) this.#wasLoaded()
  }

  async show(): Promise<void> {
    await this.#showAs(true)
  }

  async showInactive(): Promise<void> {
    await this.#showAs(false)
  }

  async hide(): Promise<void> {
    this.#refuseWhenDestroyed()
    if (!this.#visible) return
    this.#visible = false
    if (this.#bridge) {
      await this.#setState('minimized')
      await this.#markInTaskbar()
    }
    this.emit('hide')
  }

  async focus(): Promise<void> {
    this.#refuseWhenDestroyed()
    this.#parts.focused(this)
    if (!this.#bridge) return
    await this.#bridge.session.send('Page.bringToFront')
    const desktop = await this.#onDesktop()
    await desktop?.activate()
  }

  async minimize(): Promise<void> {
    this.#refuseWhenDestroyed()
    if (this.#minimized || !this.#bridge) return
    this.#minimized = true
    await this.#setState('minimized')
    this.emit('minimize')
  }

  async maximize(): Promise<void> {
    this.#refuseWhenDestroyed()
    if (!this.#bridge) return
    if (!this.#visible || this.#minimized) await this.show()
    if (this.#maximized) return
    this.#maximized = true
    await this.#setState('maximized')
    this.emit('maximize')
  }

  async restore(): Promise<void> {
    this.#refuseWhenDestroyed()
    if (!this.#bridge) return
    if (this.#minimized) {
      this.#minimized = false
      await this.#unveil()
      this.emit('restore')
    } else if (this.#maximized) {
      this.#maximized = false
      await this.#setState('normal')
      this.emit('unmaximize')
    }
  }

  /** A site may leave the screen before its window has filled it. */
  setFullScreen(on: boolean): Promise<void> {
    const changed = this.#fullScreenChange.then(() => this.#changeFullScreen(on))
    this.#fullScreenChange = changed.catch(() => {}) // whoever called for it hears of it
    return changed
  }

  /** By the window manager: out of its own full screen the browser lets nobody, since it runs as one app. */
  async #changeFullScreen(on: boolean): Promise<void> {
    this.#refuseWhenDestroyed()
    if (on === (this.#beforeFullScreen !== null)) return
    const desktop = await this.#onDesktop()
    if (on) {
      this.#beforeFullScreen = { maximized: this.#maximized }
      await this.maximize()
      await desktop?.set('fullscreen', true)
      return
    }
    await desktop?.set('fullscreen', false)
    if (!this.#beforeFullScreen?.maximized && this.#maximized) {
      if (desktop) {
        // The window manager has just made it as large as before, and the browser may not know of it yet.
        this.#maximized = false
        await desktop.set('maximized_vert,maximized_horz', false)
        await desktop.place(this.#normalBounds)
        this.emit('unmaximize')
      } else {
        await this.restore()
        await this.#applyBounds()
      }
    }
    this.#beforeFullScreen = null
  }

  async close(): Promise<void> {
    if (!this.#destroyed && this.#mayClose()) await this.destroy()
  }

  async destroy(): Promise<void> {
    if (this.#destroyed) return
    this.#ending = true
    if (!this.#bridge) return this.#closed()
    const { promise, resolve } = Promise.withResolvers<void>()
    this.once('closed', resolve)
    const browser = await this.#parts.browser()
    browser.session.tell('Target.closeTarget', { targetId: this.#targetId })
    await promise
  }

  offerDownload(url: string): boolean {
    let isTaken = false
    this.emit('download', {
      url,
      prevent() {
        isTaken = true
      },
    })
    return isTaken
  }

  isVisible(): boolean {
    return this.#visible && !this.#destroyed
  }

  isMinimized(): boolean {
    return this.#minimized
  }

  isMaximized(): boolean {
    return this.#maximized
  }

  isFocused(): boolean {
    return this.#parts.hasFocus(this)
  }

  /** The other windows have a say in it: see WindowList. */
  setFocused(focused: boolean): void {
    if (this.#focused === focused) return
    this.#focused = focused
    this.emit(focused ? 'focus' : 'blur')
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isAlwaysOnTop(): boolean {
    return this.#alwaysOnTop
  }

  bounds(): Bounds {
    return grown(this.#bounds, -this.#edge)
  }

  async setBounds(bounds: Partial<Bounds>): Promise<void> {
    this.#refuseWhenDestroyed()
    const before = this.#bounds
    const place = grown(this.#maximized ? this.#normalBounds : before, -this.#edge)
    // A maximised window has no place of its own.
    if (this.#maximized) {
      this.#maximized = false
      if (this.#bridge && this.#visible && !this.#minimized) await this.#setState('normal')
      this.emit('unmaximize')
    }
    for (const side of ['x', 'y', 'width', 'height'] as const) {
      if (Number.isFinite(bounds[side])) place[side] = Math.round(bounds[side]!)
    }
    const next = grown(place, this.#edge)
    this.#bounds = next
    this.#normalBounds = next
    this.#placed = true
    if (this.#bridge) await this.#applyBounds()
    if (next.width !== before.width || next.height !== before.height) this.emit('resize')
  }

  async setAlwaysOnTop(on: boolean): Promise<void> {
    this.#refuseWhenDestroyed()
    this.#alwaysOnTop = on
    const desktop = await this.#onDesktop()
    await desktop?.set('above', on)
  }

  async setSkipTaskbar(skip: boolean): Promise<void> {
    this.#refuseWhenDestroyed()
    this.#skipTaskbar = skip
    await this.#markInTaskbar()
  }

  async setOutline(boxes: readonly RoundedBox[]): Promise<void> {
    this.#refuseWhenDestroyed()
    this.#outline = boxes
    await this.#shape()
  }

  async setSeen(seen: boolean): Promise<void> {
    this.#refuseWhenDestroyed()
    this.#seen = seen
    if (this.#edge) await this.#shape()
    else await (seen ? this.showInactive() : this.hide())
  }

  /** One after the other: the last one counts. */
  async #shape(): Promise<void> {
    if (!this.#edge) return
    const before = this.#shaped
    const change = async () => {
      await before
      const desktop = await this.#onDesktop()
      const shown = this.#seen && !this.#isBlank ? this.#outline : []
      // The browser draws no edge around a maximised window.
      const edge = this.#maximized ? 0 : this.#edge
      await desktop?.shape(shown.map(box => ({ ...box, x: box.x + edge, y: box.y + edge })))
    }
    this.#shaped = change().catch(error =>
      this.#parts.log('warn', `A window lacks its shape: ${String(error)}`),
    )
    await this.#shaped
  }

  /** A page keeps its process as long as it lives. */
  async processId(): Promise<number | null> {
    if (!this.#bridge) return null
    this.#processId ??= await findProcess(await this.#parts.browser(), this.#bridge.session).catch(() => null)
    return this.#processId
  }

  async openDevTools(): Promise<void> {
    const { session } = await this.#parts.browser()
    await session.send('Target.openDevTools', { targetId: this.#targetId })
  }

  send(channel: string, payload?: unknown): void {
    this.#bridge?.send(0, channel, payload)
  }

  async openView(options: ViewOptions): Promise<ShellView> {
    this.#refuseWhenDestroyed()
    const address = await this.#parts.resolve(options.url)
    await this.#loaded.promise
    const bridge = this.#bridge
    if (!bridge) throw new Error('A window without a page has no views')
    const view = new PageView(this.#parts.nextViewId(), this.id, bridge, options.bounds)
    this.#views.set(view.id, view)
    view.on('closed', () => this.#views.delete(view.id))
    await view.load(address, options)
    return view
  }

  views(): readonly ShellView[] {
    return [...this.#views.values()]
  }

  /** Somewhere on a window of the browser, perhaps on this one. */
  async clicked(click: ScreenClick): Promise<void> {
    if (!this.#pageVisible) return
    const scale = await (await this.#parts.browser()).scale()
    await this.#bridge?.run(`shellClick(${JSON.stringify({ ...click, scale })})`)
  }

  /** What a document finds at its start. */
  start(viewId: number): PageStart {
    const address = this.#bridge?.address(viewId) || this.#address
    const page = address.split('?')[0]!.split('/').at(-1)!
    return this.#parts.start({ windowId: this.id, viewId, address, page })
  }

  /** The browser has ended; its windows went with it. */
  lost(): void {
    this.#bridge = null
    this.#processId = null
    this.#browserWindow = null
    this.#desktopWindow = null
    this.#skipsTaskbar = false
    this.#beforeFullScreen = null
    this.#pageVisible = false
    this.#pageFocused = false
    for (const view of this.views()) (view as PageView).gone()
    if (this.#ending) this.#closed()
  }

  /** Shows in a new browser what was shown in the old one. */
  async reopen(): Promise<void> {
    if (this.#destroyed || !this.#address || this.#bridge) return
    // Until its page has said what is to be seen, it would stand there as a white box.
    this.#comesBack = this.#edge > 0 && this.#visible && !this.#minimized
    if (this.#comesBack) this.#visible = false
    await this.#create()
  }

  /** Resolves when its page has loaded, or never will. */
  async settled(): Promise<void> {
    await this.#loaded.promise.catch(() => {})
  }

  /** Once the others are there, or it would lie below them. */
  async comeBack(): Promise<void> {
    if (!this.#comesBack) return
    this.#comesBack = false
    await (this.#alwaysOnTop ? this.showInactive() : this.show())
  }

  /** Whoever still waits for a page that another one overtakes, or that went with its browser, waits for the next. */
  #expectPage(): void {
    const { promise, resolve, reject } = this.#loaded
    promise.catch(() => {}) // perhaps nobody does
    this.#loaded = Promise.withResolvers()
    this.#loaded.promise.then(resolve, reject)
  }

  async #create(): Promise<void> {
    this.#expectPage()
    if (!this.#placed) {
      Object.assign(this.#normalBounds, await this.#parts.place(this.#options, this.#normalBounds))
      this.#placed = true
    }
    const browser = await this.#parts.browser()
    const { x: left, y: top, width, height } = this.#normalBounds
    const hidden = !this.#visible || this.#minimized
    const opened = await this.#parts.desktop?.opening(browser.program.pid, this.#edge === 0)
    const desktopId = Promise.withResolvers<number | null>()
    this.#desktopId = desktopId.promise
    if (this.#edge && !hidden) void this.#comeToLight()
    const opening = browser.openPage(
      `${ORIGIN}/${this.#address}`,
      // A window that begins minimised can't be given a place as well; #dress() moves it.
      hidden ? { windowState: 'minimized', background: true } : { left, top, width, height },
      page => this.#prepare(page),
      {
        gone: () => this.#targetGone(),
        crashed: end => {
          this.emit('page-crashed', { ...end, processId: this.#processId })
          this.#processId = null
        },
      },
    )
    await opening.finally(() => desktopId.resolve(opened?.() ?? null))
    if (this.#destroyed) {
      // Closed while it was being opened.
      browser.session.tell('Target.closeTarget', { targetId: this.#targetId })
      return
    }
    if (this.#visible) this.#parts.focused(this)
    this.#dressed = this.#dress().catch(error =>
      this.#parts.log('warn', `A window lacks its marks: ${String(error)}`),
    )
  }

  /** With its first picture: until then it would be a white box, and for a moment in the wrong place. */
  async #comeToLight(): Promise<void> {
    this.#isBlank = true
    this.#firstPicture = Promise.withResolvers()
    await Promise.race([this.#firstPicture.promise, wait(FIRST_PICTURE_MS, null, { ref: false })])
    this.#isBlank = false
    // Its page names what is to be seen once its scripts run.
    const { width, height } = this.bounds()
    if (!this.#outline.length) this.#outline = [{ x: 0, y: 0, width, height }]
    await this.#shape()
  }

  /** What only the desktop can give a window; it may come a moment after the first picture. */
  async #dress(): Promise<void> {
    const hidden = !this.#visible || this.#minimized
    if (this.#maximized && !hidden) await this.#setState('maximized')
    const { resizable, minWidth = 0, minHeight = 0 } = this.#options
    const isLimited = resizable !== false && minWidth + minHeight > 0
    if (!this.#alwaysOnTop && !this.#skipTaskbar && !hidden && !isLimited) return
    const desktop = await this.#onDesktop()
    if (isLimited) await desktop?.limit({ width: minWidth, height: minHeight })
    if (hidden) await desktop?.place(this.#normalBounds)
    if (this.#alwaysOnTop) await desktop?.set('above', true)
    await this.#markInTaskbar()
  }

  #prepare({ targetId, session }: OpenedPage): void {
    this.#targetId = targetId
    session.on('Page.loadEventFired', () => {
      if (this.#bridge?.hasDocument) this.#wasLoaded()
    })
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId && !/sameDocument/i.test(navigationType)) this.#navigating = true
    })
    // The window itself never opens: the browser closes it again, since nobody here asked for it.
    session.on('Page.windowOpen', ({ url }) => this.#parts.openOutside(url))
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId) this.#navigating = false
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' ? this.#mayLeave() : type === 'alert'
      session.tell('Page.handleJavaScriptDialog', { accept })
    })
    session.on('Inspector.targetCrashed', () => {
      this.#parts.log('error', `The page ${this.#address} has crashed and is loaded anew`)
      session.tell('Page.reload')
    })
    session.tell('Inspector.enable')
    const { backgroundColor, userAgentEnd = '' } = this.#options
    const { userAgent } = this.#parts
    if (userAgent) {
      session.tell('Emulation.setUserAgentOverride', { userAgent: `${userAgent} ${userAgentEnd}`.trim() })
    }
    const color = backgroundColor && rgba(cssColor(backgroundColor))
    if (color) session.tell('Emulation.setDefaultBackgroundColorOverride', { color })
    this.#bridge = new Bridge(session, targetId, this.#bridgeOwner())
  }

  #bridgeOwner(): BridgeOwner {
    const parts = this.#parts
    const { title = parts.name, resizable, minWidth = LEAST_SIDE, minHeight = LEAST_SIDE } = this.#options
    return {
      windowId: this.id,
      title,
      smallest: resizable === false ? null : { width: minWidth, height: minHeight },
      start: viewId => this.start(viewId),
      startAddress: viewId => parts.startAddress(this.id, viewId),
      call: parts.call,
      ask: request => parts.ask(request, this.#bridge!),
      post: parts.post,
      keep: parts.keep,
      log: parts.log,
      event: (viewId, name, detail) => this.#pageEvent(viewId, name, detail),
      navigated: () => {
        this.#navigating = false
      },
      viewGone: viewId => this.#views.get(viewId)?.gone(),
    }
  }

  #pageEvent(viewId: number, name: string, detail: any): void {
    if (name === 'press') this.#parts.focused(this)
    else if (viewId !== 0) {
      if (name === 'blur') this.#views.get(viewId)?.emit('blur')
    } else if (name === 'painted') this.#firstPicture.resolve()
    else if (name === 'ready') this.emit('ready-to-show')
    else if (name === 'title-menu') this.emit('title-menu', detail)
    else if (name === 'title-double') this.#toggleMaximized()
    else if (name === 'edges') void this.#followEdges(detail)
    else if (name === 'state') this.#pageState(detail)
  }

  /** The pointer is faster than a window: only the last place counts. */
  async #followEdges(bounds: Bounds): Promise<void> {
    const follows = this.#drawn !== null
    this.#drawn = bounds
    if (follows) return
    let place: Bounds
    do {
      place = this.#drawn
      // The page tells of the whole window.
      await this.setBounds(grown(place, -this.#edge)).catch(() => {}) // it is just closing
    } while (place !== this.#drawn)
    this.#drawn = null
  }

  #toggleMaximized(): void {
    const { resizable = true, maximizable = resizable } = this.#options
    if (!maximizable) return
    const changed = this.#maximized ? this.restore() : this.maximize()
    changed.catch(() => {}) // it is just closing
  }

  #pageState({ visible, focused, maximized, bounds }: PageState): void {
    // A document that is just coming or going has no size.
    if (this.#ending || bounds.width === 0) return
    const wasVisible = this.#pageVisible
    this.#pageVisible = visible
    if (wasVisible && !visible && this.#visible && !this.#minimized) {
      this.#minimized = true
      this.emit('minimize')
    } else if (!wasVisible && visible && !this.#visible) {
      // Hidden windows are minimised ones: the user found it in the task bar.
      this.#visible = true
      this.emit('show')
    } else if (!wasVisible && visible && this.#minimized) {
      this.#minimized = false
      this.emit('restore')
    }
    if (!visible) return
    const differs = maximized !== this.#maximized && this.#parts.visibleWindows
    if (differs)
      this.#compareState(maximized, bounds).catch(() => {}) // it is just closing
    else if (maximized || this.#appearing === 0) this.#pageSize(maximized, bounds)
    // Without a display every page claims the focus.
    if (!this.#parts.visibleWindows) return
    if (focused === this.#pageFocused) return
    this.#pageFocused = focused
    if (focused) this.#parts.focused(this)
    else this.setFocused(false)
  }

  /** Either the user has changed it, or the page is behind and will tell again. */
  async #compareState(maximized: boolean, bounds: Bounds): Promise<void> {
    // On its way to the whole screen and back a window passes through states that nobody chose.
    const isChanging = () => this.#changes > 0 || this.#beforeFullScreen !== null
    if (isChanging()) return
    const state = await this.#browserState()
    const isNews = state === (maximized ? 'maximized' : 'normal') && maximized !== this.#maximized
    if (isChanging() || !isNews) return
    this.#maximized = maximized
    this.emit(maximized ? 'maximize' : 'unmaximize')
    this.#pageSize(maximized, bounds)
  }

  #pageSize(maximized: boolean, bounds: Bounds): void {
    const before = this.#bounds
    this.#bounds = bounds
    if (!maximized && !this.#beforeFullScreen) this.#normalBounds = bounds
    if (before.width !== bounds.width || before.height !== bounds.height) this.emit('resize')
  }

  #wasLoaded(): void {
    this.#navigating = false
    this.#loaded.resolve()
  }

  /** The page is asked whether it may go: because it goes elsewhere, or because its window closes. */
  #mayLeave(): boolean {
    if (this.#ending || this.#navigating) return true
    this.#ending = this.#mayClose()
    return this.#ending
  }

  #mayClose(): boolean {
    let prevented = false
    this.emit('close', {
      prevent() {
        prevented = true
      },
    })
    return !prevented
  }

  #targetGone(): void {
    if (this.#bridge) this.#closed()
  }

  #closed(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#bridge = null
    this.#loaded.reject(new Error('The window has closed'))
    this.#loaded.promise.catch(() => {})
    for (const view of this.views()) (view as PageView).gone()
    this.#parts.closed(this)
    this.emit('closed')
  }

  async #showAs(active: boolean): Promise<void> {
    this.#refuseWhenDestroyed()
    const hidden = !this.#visible
    this.#visible = true
    this.#minimized = false
    if (active) this.#parts.focused(this)
    const giveFocusBack = active ? null : await this.#parts.desktop?.rememberFocus()
    if (this.#bridge) {
      if (hidden || !this.#pageVisible) {
        // Only the window manager moves a hidden window; the browser may lose the place of one that just appears.
        await this.#dressed
        this.#isBlank = true
        await this.#shape()
        this.#appearing++
        try {
          await this.#unveil()
          if (!this.#maximized) await this.#applyBounds()
          if (this.#edge) await this.#painted()
        } finally {
          this.#appearing--
          this.#isBlank = false
          await this.#shape()
        }
        await this.#markInTaskbar()
      }
      if (active) await this.focus()
      // Another window may have taken it meanwhile, and would lose it to the one before.
      else if ((await (await this.#onDesktop())?.isActive()) ?? true) await giveFocusBack?.()
    }
    if (hidden) this.emit('show')
  }

  /** The page has drawn itself since it appeared; a busy one isn't waited for. */
  async #painted(): Promise<void> {
    const twoFrames = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))'
    await Promise.race([this.#bridge?.run(twoFrames), wait(PAINT_MS, null, { ref: false })]).catch(() => {})
  }

  /** By the state of now: a window may be shown while it is still being hidden. */
  async #markInTaskbar(): Promise<void> {
    const desktop = await this.#onDesktop()
    const skips = this.#skipTaskbar || !this.#visible
    if (!desktop || skips === this.#skipsTaskbar) return
    this.#skipsTaskbar = skips
    await desktop.set('skip_taskbar', skips)
  }

  /** The browser maximises no minimised window, so one that was maximised takes two steps. */
  async #unveil(): Promise<void> {
    this.#changes++
    try {
      await this.#setState('normal')
      if (this.#maximized) await this.#setState('maximized')
    } finally {
      this.#changes--
    }
  }

  /** One after the other, as they were called for. */
  async #setState(windowState: WindowState): Promise<void> {
    this.#changes++
    const change = this.#lastChange
      .then(() => this.#changeState(windowState))
      .finally(() => {
        this.#changes--
      })
    this.#lastChange = change.catch(() => {}) // whoever called for it hears of it
    await change
  }

  /** The browser asks the window manager for it, and refuses whatever needs the new state until that has answered. */
  async #changeState(windowState: WindowState): Promise<void> {
    const before = await this.#browserState()
    await this.#setWindow({ windowState })
    const end = performance.now() + STATE_MS
    while (before !== windowState && performance.now() < end && (await this.#browserState()) === before) {
      await wait(5)
    }
  }

  async #browserState(): Promise<string> {
    const { session } = await this.#parts.browser()
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId: await this.#windowId() })
    return bounds.windowState
  }

  async #applyBounds(): Promise<void> {
    const { x: left, y: top, width, height } = this.#normalBounds
    if (this.#visible && !this.#minimized) return this.#setWindow({ left, top, width, height })
    // The browser moves no minimised window, the window manager does. Without one it happens when it is shown.
    await (await this.#onDesktop())?.place(this.#normalBounds)
  }

  async #setWindow(bounds: object): Promise<void> {
    const { session } = await this.#parts.browser()
    await session.send('Browser.setWindowBounds', { windowId: await this.#windowId(), bounds })
  }

  /** By which the browser knows it. */
  async #windowId(): Promise<number> {
    const { session } = await this.#parts.browser()
    this.#browserWindow ??= session
      .send('Browser.getWindowForTarget', { targetId: this.#targetId })
      .then(({ windowId }) => windowId)
    return this.#browserWindow
  }

  #onDesktop(): Promise<DesktopWindow | null> {
    const { desktop } = this.#parts
    const bridge = this.#bridge
    if (!desktop || !bridge) return Promise.resolve(null)
    this.#desktopWindow ??= this.#findOnDesktop(desktop, bridge)
    return this.#desktopWindow
  }

  async #findOnDesktop(desktop: Desktop, bridge: Bridge): Promise<DesktopWindow | null> {
    const id = await this.#desktopId
    if (id === null) await this.#loaded.promise
    const scale = await (await this.#parts.browser()).scale()
    return desktop.find(id ?? (title => bridge.run(markTitle(title))), scale)
  }

  #refuseWhenDestroyed(): void {
    if (this.#destroyed) throw new Error('The window has closed')
  }
}

function grown({ x, y, width, height }: Bounds, by: number): Bounds {
  return { x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by }
}

/** Gives the page a title for a moment, or its own one back, also one that it got meanwhile. */
function markTitle(title: string | null): string {
  if (title === null)
    return 'if (document.title === globalThis.shellMark) document.title = globalThis.shellTitle'
  const mark = JSON.stringify(title)
  return `if (document.title !== ${mark}) globalThis.shellTitle = document.title; globalThis.shellMark = document.title = ${mark}`
}

function rgba(color: string): { r: number; g: number; b: number; a: number } | null {
  const parts = /^#(..)(..)(..)(..)?$/.exec(color)
  if (!parts) return null
  const [r, g, b, a] = parts.slice(1).map(part => Number.parseInt(part ?? 'ff', 16)) as [
    number,
    number,
    number,
    number,
  ]
  return { r, g, b, a: a / 255 }
}
