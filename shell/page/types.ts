/** What a page of the client may ask of the desktop. Everything answers later; errors carry the system's `code`. */

import type { PageFiles } from '../files.ts'

export type { FileStat, FolderEntry, PageFiles } from '../files.ts'

export type Off = () => void

export interface PageHttpRequest {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array
  timeout?: number
  signal?: AbortSignal
  cookies?: boolean
  /** For an address that others have chosen: reaches no local network, and knows no cookies. */
  publicOnly?: boolean
}

export interface PageHttpResponse {
  status: number
  statusText: string
  url: string
  headers: Record<string, string>
  body: Uint8Array
}

export interface WebViewOptions {
  /** Storage and cookies of its own; "persist:" before the name keeps them. */
  partition: string
  userAgent?: string
  /** Run in a world of their own, in every document that matches. `tell(data)` sends "message" events. */
  scripts?: {
    name: string
    urlPatterns: string[]
    code: string
    runAt?: 'document-start' | 'document-end'
    allFrames?: boolean
  }[]
  /** Address patterns of the requests to tell of; the others cost nothing. */
  watchedRequests?: string[]
  /** "drive.example", ".example": their pages get no cookies when another site has passed the user on to them. */
  loginHosts?: readonly string[]
}

/** A window that a site has opened: it goes on in the view that takes it, with what the site has put into it. */
export interface OpenedWindow {
  /** Once the view's element stands in the page. */
  attach(view: WebView): Promise<void>
  discard(): void
}

/** The site waits for the answer. */
export interface SiteDialog {
  readonly kind: 'alert' | 'confirm' | 'prompt' | 'login'
  /** Who wants the login: not always the page itself. */
  readonly host?: string
  readonly text: string
  /** What a prompt begins with. */
  readonly preset: string
  /** To a login: the name and the password. */
  answer(isAgreed: boolean, text?: string, password?: string): void
}

/** A key of the user; "" for a click. */
export interface Press {
  readonly key: string
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly altKey: boolean
}

export interface WebViewEvents {
  loadstart: { url: string; isTopLevel: boolean }
  loadcommit: { url: string; isTopLevel: boolean }
  loadstop: undefined
  loadabort: { url: string; isTopLevel: boolean; code: number; reason: string }
  console: { level: number; message: string; url: string }
  /** From a script of `scripts`, and from nobody else. */
  message: { data: any }
  /** Beside the pages of a document that the browser itself shows: no script of `scripts` hears of it. */
  press: Press
  /** A pop-up or a link to a new window; it never opens by itself. Held at once, or gone. */
  newwindow: { url: string; hold(): OpenedWindow }
  /** Refused where nobody listens. */
  dialog: SiteDialog
  request: { url: string; method: string }
  download: { url: string }
  /** The site's process has ended; `reload` starts it again. */
  exit: { reason: string }
  /** The site wants its window closed. */
  close: undefined
  /** The site fills the screen, or no longer does. */
  fullscreen: { isFull: boolean }
}

/** A foreign site inside a page, as a top-level page of its own process. Append `element` where it should stand. */
export interface WebView {
  readonly element: HTMLElement
  /** Where it is; "" before the first page. */
  readonly url: string
  load(url: string): Promise<void>
  /** With all parts of the page as the site has them now. */
  reload(): void
  canGoBack(): Promise<boolean>
  canGoForward(): Promise<boolean>
  back(): Promise<boolean>
  forward(): Promise<boolean>
  /** False when the page hangs, or waits for the user's answer. */
  answers(): Promise<boolean>
  /** In the main frame, or in all. */
  run(code: string, options?: { allFrames?: boolean }): Promise<unknown>
  on<E extends keyof WebViewEvents>(event: E, listener: (event: WebViewEvents[E]) => void): Off
  close(): void
}

/** In px of the page. */
export interface OutlineBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly radius?: number
}

export interface PageShell {
  /** As the host gave it for this page. */
  readonly startRecord: Readonly<Record<string, any>>
  readonly windowId: number
  readonly viewId: number
  /** Calls the client's main process. */
  call(method: string, ...args: unknown[]): Promise<any>
  /** Sends without waiting for an answer; it arrives even when the page ends right after. */
  post(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (payload: any) => void): Off
  readonly files: PageFiles
  request(request: PageHttpRequest): Promise<PageHttpResponse>
  /** The address under which the page's own origin shows a picture of the cloud; `publicOnly` as for requests. */
  pictureUrl(url: string, options?: { publicOnly?: boolean }): string
  /** `length`: how many characters of it are wanted at most. */
  readonly clipboard: { readText(length?: number): Promise<string>; writeText(text: string): Promise<void> }
  /** Local paths of dropped or pasted files and folders; those without one are left out. */
  localPaths(files: Iterable<File>): Promise<string[]>
  createWebView(options: WebViewOptions): WebView
  /**
   * "name=value; …", as the sites of this partition would send them to an address that stands on `page`. None when it
   * leads to another site: that one alone decides what is fetched with the user's logins there.
   */
  siteCookies(partition: string, url: string, page: string): Promise<string>
  /** Gives the edge that the browser draws around the window the colour of a page that is dimmed, until it is ended. */
  colorEdge(color: string): Off
  /** For a window that was opened as `shaped`: the only boxes of the page that are to be seen. */
  setOutline(boxes: readonly OutlineBox[]): Promise<void>
  /** The real state of the window, now and at every change. */
  readonly windowState: { readonly maximized: boolean; onChange(listener: (maximized: boolean) => void): Off }
}
