/** What the shell offers to a main process. The page's side stands in ../page/. */

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export interface RoundedBox extends Readonly<Bounds> {
  readonly radius?: number
}

export interface Screen {
  readonly bounds: Bounds
  /** What no task bar covers. */
  readonly workArea: Bounds
}

/** Takes a listener off again, closes what was opened. Calling it twice does no harm. */
export type Off = () => void

/** What this desktop can do. Ask here, never by the platform's name. */
export interface ShellAbilities {
  /** False without a display: the client then runs in the browser's headless mode. */
  readonly visibleWindows: boolean
  readonly transparentWindows: boolean
  /** A window can have round corners, and be out of sight from one moment to the next. */
  readonly shapedWindows: boolean
  readonly trayIcon: boolean
  readonly fileManager: boolean
}

export interface ShellOptions {
  /** Title of the installed app and of windows that give none. */
  readonly name: string
  readonly version: string
  /** Browser profile, cookies and cached pictures lie below it. */
  readonly dataDir: string
  /** Folders of built pages; the first that holds a file serves it. */
  readonly pageDirs: readonly string[]
  /** The scheme by which the client names its own pages: "vemlocd://../renderer/index.html?name=main". */
  readonly pageScheme: string
  /** Read anew for each page; the page has it before its first script runs. Plain data, no secret. */
  startRecord(page: Caller): Record<string, unknown>
  /** Answers a call of one of the client's own pages. Nobody else ever gets here. */
  answer(caller: Caller, method: string, args: readonly unknown[]): unknown
  /** One-way messages of the client's own pages. */
  message?(caller: Caller, channel: string, args: readonly unknown[]): void
  readonly network?: NetworkOptions
  /** What windows and requests call themselves, made of the browser's own name; else the one of `network`. */
  userAgent?(browser: string): string
  /** Runs without visible windows even where a display is. */
  readonly headless?: boolean
  /** Opens the browser's debugging port as well, for journeys; its number lands in the profile's DevToolsActivePort. */
  readonly debugPort?: boolean
  /** Where the browser leaves a dump of each of its processes that crashes; it sends them nowhere. */
  readonly dumpFolder?: string
  /**
   * Pages have WebGL, drawn by software, where the machine has nothing better. The browser calls that unsafe for sites that
   * nobody knows: only for tests of our own pages.
   */
  readonly softwareWebGL?: boolean
  readonly log?: (level: 'info' | 'warn' | 'error', text: string) => void
  /** The browser's process runs, and needs half a second for itself: the time for long work in this thread. */
  browserStarting?(): void
}

export interface NetworkOptions {
  /** Certificate (PEM) trusted beside the usual ones, by the HTTP clients and by Chromium (exactly its key). */
  readonly certificate?: string
  /** Host suffixes that resolve to the loopback address, "localhost" being one for Node.js as well. */
  readonly loopbackHosts?: readonly string[]
  /** Of this machine: what may reach public addresses only reaches these as well. */
  readonly publicPorts?: readonly number[] | 'all'
  /** Hosts of the operator, as "drive.example" or ".example" with all its subdomains. Only they get cookies. */
  readonly cookieHosts?: readonly string[]
  /**
   * "https://drive.localhost:8443": on this machine the browser reaches the hosts of these at no other port. It gives a
   * host's cookies to all ports, and any user's program can listen at one.
   */
  readonly localOrigins?: readonly string[]
  /** Asked for the addresses of foreign sites, as far as it answers: "https://dns.example/query{?dns}". */
  readonly secureDns?: string
  readonly userAgent?: string
}

/** The page that sent a call, as the host knows it; no word of it comes from the page. */
export interface Caller {
  readonly windowId: number
  /** 0 for the page of the window itself. */
  readonly viewId: number
  /** Path and query of the page within the client: "index.html?name=main". */
  readonly address: string
  /** File name without query: "index.html". */
  readonly page: string
}

export interface WindowOptions {
  /** "vemlocd://…" or a path of the client's pages. Not given: nothing is loaded until load(). */
  readonly url?: string
  readonly title?: string
  readonly width?: number
  readonly height?: number
  readonly minWidth?: number
  readonly minHeight?: number
  /** Without a place the window opens centred over its parent, else on its display. */
  readonly x?: number
  readonly y?: number
  readonly parent?: ShellWindow
  readonly show?: boolean
  readonly resizable?: boolean
  readonly maximizable?: boolean
  readonly minimizable?: boolean
  readonly alwaysOnTop?: boolean
  readonly skipTaskbar?: boolean
  readonly backgroundColor?: string
  /**
   * Only what its page names is to be seen of it (`setOutline`), and its bounds are those of the page, without the edge
   * that the browser draws. Where windows have no shape it is like any other.
   */
  readonly shaped?: boolean
  /** Stands at the end of what its page calls itself. */
  readonly userAgentEnd?: string
}

export interface PageCrash {
  /** "crashed", "oom", "killed" … */
  readonly reason: string
  readonly exitCode: number
  /** null unless somebody has asked for it before. */
  readonly processId: number | null
  readonly wasLoading: boolean
}

export interface WindowEvents {
  /** The page has painted once. Fires again after each load. */
  'ready-to-show': []
  /** The user, the system or close() wants to close it. `prevent` keeps the window; hide it then, or not. */
  close: [event: { prevent(): void }]
  closed: []
  /** The process of its page has ended, and the page is loaded anew. */
  'page-crashed': [end: PageCrash]
  show: []
  hide: []
  minimize: []
  restore: []
  maximize: []
  unmaximize: []
  focus: []
  blur: []
  resize: []
  /** The site in a foreign window wants to save something. Without `prevent` the system's browser gets the address. */
  download: [event: { readonly url: string; prevent(): void }]
  /** A right click on the title area (app-region: drag) that the page didn't answer itself. */
  'title-menu': [at: { x: number; y: number }]
}

export interface Emitter<Events extends Record<keyof Events, unknown[]>> {
  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): Off
  once<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): Off
}

/**
 * A window with one of the client's pages. The state reads are synchronous and tell the last known state; what
 * changes it resolves when the browser has done it.
 */
export interface ShellWindow extends Emitter<WindowEvents> {
  readonly id: number
  /** The address last loaded, as the caller gave it. */
  readonly url: string
  readonly parent: ShellWindow | null
  load(url: string): Promise<void>
  show(): Promise<void>
  /** Shows it without taking the focus. */
  showInactive(): Promise<void>
  hide(): Promise<void>
  focus(): Promise<void>
  minimize(): Promise<void>
  maximize(): Promise<void>
  /** Back from minimised or maximised. */
  restore(): Promise<void>
  /** Over the whole screen, task bar included, or back to where it was. Where nobody can do it, it is maximised. */
  setFullScreen(on: boolean): Promise<void>
  /** Asks the "close" listeners first. */
  close(): Promise<void>
  /** Ends the window without asking anybody. */
  destroy(): Promise<void>
  /** Whether a "download" listener takes what the site wants to save. */
  offerDownload(url: string): boolean
  isVisible(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFocused(): boolean
  isDestroyed(): boolean
  isAlwaysOnTop(): boolean
  bounds(): Bounds
  setBounds(bounds: Partial<Bounds>): Promise<void>
  setAlwaysOnTop(on: boolean): Promise<void>
  setOutline(boxes: readonly RoundedBox[]): Promise<void>
  /** Out of sight a shaped window stays as it is, and is back at once; any other is hidden and shown. */
  setSeen(seen: boolean): Promise<void>
  /** Of its page, for the system; null when it can't be told apart from another. */
  processId(): Promise<number | null>
  openDevTools(): Promise<void>
  /** Messages arrive in the order sent; to a page that is gone they are dropped. */
  send(channel: string, payload?: unknown): void
  openView(options: ViewOptions): Promise<ShellView>
  views(): readonly ShellView[]
}

/** One of the client's pages laid over a window's page. */
export interface ViewOptions {
  readonly url: string
  readonly bounds: Bounds
  readonly backgroundColor?: string
}

export interface ShellView extends Emitter<{ closed: []; blur: [] }> {
  readonly id: number
  readonly windowId: number
  bounds(): Bounds
  setBounds(bounds: Partial<Bounds>): Promise<void>
  send(channel: string, payload?: unknown): void
  close(): Promise<void>
}

export interface ForeignOptions extends WindowOptions {
  /** Unless the site has a use for the key. */
  readonly closesOnEscape?: boolean
  /** Addresses of the pages that want the window; the client itself when there are none. */
  readonly askers?: readonly string[]
  /** The user has not clicked for it: should it lead to a file, nobody gets that. */
  readonly isUnasked?: boolean
  /** Who looks at it: what sites keep of one user, the next one doesn't find. */
  readonly user?: string
}

export interface Windows extends Emitter<{ opened: [window: ShellWindow]; 'all-closed': [] }> {
  open(options: WindowOptions): Promise<ShellWindow>
  /**
   * A foreign http(s) page in a window of its own: no address bar, no rights, no bridge. The operator's pages know the user
   * there, unless somebody else's page wants the window.
   */
  openForeign(url: string, options?: ForeignOptions): Promise<ShellWindow>
  /** Those foreign windows, and what sites have opened from them. */
  foreign(): readonly ShellWindow[]
  all(): readonly ShellWindow[]
  byId(id: number): ShellWindow | null
  /** The window last shown, raised or clicked. */
  focused(): ShellWindow | null
  /** The display nearest to a point. */
  displayAt(point: { x: number; y: number }): Promise<Screen>
}

export interface OpenDialogOptions {
  readonly title?: string
  readonly defaultPath?: string
  readonly buttonLabel?: string
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[]
  /** "openFile" and "openDirectory" together let the user pick both. */
  readonly properties?: readonly (
    | 'openFile'
    | 'openDirectory'
    | 'multiSelections'
    | 'showHiddenFiles'
    | 'createDirectory'
  )[]
}

export interface MenuItem {
  readonly label?: string
  readonly type?: 'normal' | 'separator' | 'checkbox' | 'submenu'
  readonly checked?: boolean
  readonly enabled?: boolean
  /** "CmdOrCtrl+Q"; shown beside the label, and pressed in any window of the client it clicks the entry. */
  readonly accelerator?: string
  readonly submenu?: readonly MenuItem[]
  readonly click?: () => void
}

export interface Notice {
  readonly title: string
  readonly body?: string
  readonly icon?: string
  readonly onClick?: () => void
}

export interface Dialogs {
  showOpenDialog(
    options: OpenDialogOptions,
    parent?: ShellWindow,
  ): Promise<{ canceled: boolean; filePaths: string[] }>
  /** Resolves with the index of the pressed button, or -1 when it was closed. */
  showMessage(
    options: { title?: string; message: string; detail?: string; buttons?: readonly string[] },
    parent?: ShellWindow,
  ): Promise<number>
  /** Whether the user is asked by one of the two above. */
  onAsking(listener: (isAsking: boolean) => void): Off
  /** A context menu at a place of the window's page; resolves when it has closed. */
  popupMenu(items: readonly MenuItem[], over: ShellWindow, at: { x: number; y: number }): Promise<void>
  /** The menu whose accelerators work in every window; a later call replaces it. */
  setApplicationMenu(items: readonly MenuItem[]): void
  showNotice(notice: Notice): Promise<void>
  /** Shows a file in the system's file manager, else in our own folder browser with the file selected. */
  showItemInFolder(path: string): Promise<void>
}

export interface Clipboard {
  /** The beginning of it is enough for most: `length` characters. */
  readText(length?: number): Promise<string>
  writeText(text: string): Promise<void>
  /** Something was copied, in whichever program. */
  onChange(listener: () => void): Off
}

export interface Cookie {
  readonly name: string
  readonly value: string
  readonly domain: string
  readonly path: string
  readonly secure: boolean
  readonly httpOnly: boolean
  /** Seconds since 1970; absent for a cookie that ends with the session. */
  readonly expirationDate?: number
}

export interface Cookies extends Emitter<{ changed: [] }> {
  get(filter: { url?: string; name?: string; domain?: string }): Promise<Cookie[]>
  set(cookie: {
    url: string
    name: string
    value: string
    domain?: string
    path?: string
    secure?: boolean
    httpOnly?: boolean
    expirationDate?: number
  }): Promise<void>
  remove(url: string, name: string): Promise<void>
  /** The "Set-Cookie" lines of an answer that a thread has got. */
  receive(url: string, lines: readonly string[]): void
  /** Resolves when everything is on disk. */
  flush(): Promise<void>
}

export interface HttpRequest {
  readonly url: string
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: string | Uint8Array
  /** For the whole exchange, in ms. */
  readonly timeout?: number
  readonly signal?: AbortSignal
  /** False: neither sends nor stores cookies. */
  readonly cookies?: boolean
}

export interface HttpResponse {
  readonly status: number
  readonly statusText: string
  /** The address after redirects. */
  readonly url: string
  /** Names in lower case; several values of one name are joined by ", ", "set-cookie" is left out. */
  readonly headers: Record<string, string>
  readonly body: Uint8Array
}

/** Failures reject with an Error whose `code` is "ABORTED", "TIMEOUT", "OFFLINE", "NOT_PUBLIC", "TOO_LARGE" or the system's own code. */
export interface HttpClient {
  request(request: HttpRequest): Promise<HttpResponse>
  /** For bodies that must not lie in memory: the caller reads `stream` and cancels it when it has enough. */
  stream(
    request: Omit<HttpRequest, 'body'> & { readonly body?: string | Uint8Array | AsyncIterable<Uint8Array> },
  ): Promise<Omit<HttpResponse, 'body'> & { readonly stream: AsyncIterable<Uint8Array>; cancel(): void }>
  close(): Promise<void>
}

/** A connection on which both sides send texts whenever they like. */
export interface TextSocket {
  /** Dropped once the connection has closed. */
  send(text: string): void
  close(): void
}

export interface TextSocketEvents {
  text(text: string): void
  /** Called once for a connection that was open, whoever ended it. */
  closed(code: number): void
}

/** What a thread needs to open clients of its own; crosses as a structured copy. */
export interface NetworkHandover {
  readonly network: NetworkOptions
  readonly cookies: readonly Cookie[]
}

/** Sees every request of the client's pages and of the main process, never one of a foreign page. */
export interface HeaderHook {
  readonly urls: readonly string[]
  beforeSend?(request: {
    readonly url: string
    readonly method: string
    readonly headers: Record<string, string>
  }): void
  /** Every "Set-Cookie" of the answer stands in `setCookies`. */
  received?(response: {
    readonly url: string
    readonly status: number
    readonly setCookies: readonly string[]
  }): void
}

export interface Network {
  readonly http: HttpClient
  /** A second client with connections and settings of its own, so that a repeated attempt takes another way. */
  readonly fallback: HttpClient
  /** For addresses that others have chosen: reaches no local network, and knows no cookies. */
  readonly publicHttp: HttpClient
  readonly cookies: Cookies
  addHook(hook: HeaderHook): Off
  /** Whether requests of pages and of the main process take the proxy that the environment names; threads never do. */
  followProxy(on: boolean): void
  /** A WebSocket with the cookies of its host ("wss://…"). Rejects when it can't be opened. */
  openSocket(url: string, events: TextSocketEvents): Promise<TextSocket>
  handover(): Promise<NetworkHandover>
}

export interface PathNames {
  home: string
  appData: string
  userData: string
  desktop: string
  documents: string
  downloads: string
  pictures: string
  videos: string
  music: string
  temp: string
  cache: string
  logs: string
  exe: string
}

export interface PowerEvents {
  'lock-screen': []
  'unlock-screen': []
  suspend: []
  resume: []
  'on-ac': []
  'on-battery': []
  shutdown: []
}

export interface System {
  path(name: keyof PathNames): string
  /** http and https addresses only. */
  openExternal(url: string): Promise<void>
  /** With the program that the user has for it; rejects where there is none. */
  openPath(path: string): Promise<void>
  readonly power: Emitter<PowerEvents>
  /** While nobody sits at it, the computer stays awake; its screen may go dark. Needs the system's login service. */
  preventSuspension(): Off
}

/** What the machine does; `cpu` in per cent since the last reading, 0 at the first one. */
export interface MachineLoad {
  /** Of all processors together. */
  readonly cpu: number
  /** Bytes. */
  readonly totalMemory: number
  readonly freeMemory: number
  /** Per cent; null without one. */
  readonly battery: number | null
}

/** One of the client's own, `cpu` as above. */
export interface ProcessLoad {
  readonly pid: number
  /** "main", "browser", "renderer", "GPU" … */
  readonly type: string
  /** Of one processor. */
  readonly cpu: number
  /** Bytes. */
  readonly memory: number
  readonly peakMemory: number
}

export interface ShellEvents {
  /** It wasn't asked to; another one is on its way. */
  'browser-ended': [end: { readonly exitCode: number | null; readonly signal: string | null }]
  'browser-restarted': []
}

export interface Shell extends Emitter<ShellEvents> {
  /** By which pages and services know the client. */
  readonly userAgent: string
  readonly abilities: ShellAbilities
  readonly windows: Windows
  readonly dialogs: Dialogs
  readonly clipboard: Clipboard
  readonly network: Network
  readonly system: System
  readLoad(): Promise<MachineLoad>
  readProcesses(): Promise<readonly ProcessLoad[]>
  /** Closes all windows without asking, stores what is open and ends the browser. */
  close(): Promise<void>
}
