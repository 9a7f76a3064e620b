import { fillScreen } from './fill-screen.ts'
import type { Off, WebView, WebViewEvents, WebViewOptions } from './types.ts'

/** The browser's element for foreign sites, as far as it is used here. */
interface ControlledFrame extends HTMLElement {
  src: string
  partition: string
  readonly request?: {
    createWebRequestInterceptor(options: { urlPatterns: URLPattern[] }): EventTarget
  }
  addContentScripts(scripts: object[]): Promise<void>
  executeScript(script: { code: string }): Promise<unknown[]>
  setUserAgentOverride?(userAgent: string): Promise<void>
  back(): Promise<boolean>
  forward(): Promise<boolean>
  reload(): void
}

const WEB = ['http://*/*', 'https://*/*']
/** Levels of the console, by their names in the browser's events. */
const LEVELS: Readonly<Record<string, number>> = { verbose: -1, info: 0, warning: 1, error: 2 }

/** The browser lets sites ask for them only right after a click or a key. */
const ALLOWED = ['fullscreen', 'clipboardSanitizedWrite']

/** Tells by the console, the only way out for a script in a foreign site, and gives the key back its usual meaning. */
const followFullScreen = (mark: string) => `
  document.addEventListener('fullscreenchange', () => {
    if (self === top && !document.fullscreenElement) console.info('${mark}')
  })
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && document.fullscreenElement) document.exitFullscreen()
  }, true)`

export function createWebView(options: WebViewOptions): WebView {
  const frame = document.createElement('controlledframe') as ControlledFrame
  const listeners = new Map<string, Set<(event: any) => void>>()
  const emit = <E extends keyof WebViewEvents>(name: E, detail: WebViewEvents[E]) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(detail)
  }
  const leftScreen = `left ${crypto.randomUUID()}`
  let leaveScreen: Off | null = null
  const endFullScreen = () => {
    leaveScreen?.()
    leaveScreen = null
  }
  frame.partition = options.partition
  frame.style.border = '0'

  for (const name of ['loadstart', 'loadcommit', 'loadabort'] as const) {
    frame.addEventListener(name, (event: any) => {
      const { url, isTopLevel, code, reason } = event
      if (name === 'loadcommit' && isTopLevel) endFullScreen()
      emit(name, { url, isTopLevel, code, reason })
    })
  }
  frame.addEventListener('loadstop', () => emit('loadstop', undefined))
  frame.addEventListener('consolemessage', (event: any) => {
    const { level, message, sourceURL, sourceId } = event.consoleMessage ?? event
    if (message === leftScreen) return endFullScreen()
    emit('console', { level: LEVELS[level] ?? Number(level), message, url: sourceURL ?? sourceId ?? '' })
  })
  frame.addEventListener('newwindow', (event: any) => {
    event.window?.discard?.()
    emit('newwindow', { url: event.targetUrl })
  })
  frame.addEventListener('permissionrequest', (event: any) => {
    // Foreign pages get no other rights; a download goes to whoever listens, never to the disk.
    if (event.permission === 'fullscreen') leaveScreen ??= fillScreen(frame)
    if (ALLOWED.includes(event.permission)) return event.request.allow()
    event.request?.deny?.()
    if (event.permission === 'download') emit('download', { url: event.request.url })
  })
  // A dialog would stop the page for good: nobody sees it.
  frame.addEventListener('dialog', (event: any) => event.dialog?.cancel?.())

  /** The element has its functions only while it stands in a document. */
  let ready: Promise<void> | null = null
  const prepare = async () => {
    const { scripts = [], userAgent } = options
    const own: (typeof scripts)[number] = {
      name: 'full-screen',
      urlPatterns: WEB,
      code: followFullScreen(leftScreen),
      allFrames: true,
    }
    await frame.addContentScripts(
      [own, ...scripts].map(({ name, urlPatterns, code, runAt = 'document-start', allFrames = false }) => ({
        name,
        urlPatterns,
        js: { code },
        runAt,
        allFrames,
      })),
    )
    if (userAgent) await frame.setUserAgentOverride?.(userAgent)
    const requests = frame.request?.createWebRequestInterceptor({
      urlPatterns: WEB.map(pattern => new URLPattern(pattern)),
    })
    requests?.addEventListener('beforerequest', (event: any) => {
      const { url, method } = event.request
      emit('request', { url, method })
    })
  }

  return {
    element: frame,
    get url() {
      return frame.src
    },
    async load(url) {
      if (!frame.isConnected) throw new Error('Append the element of the web view first')
      if (!/^(https?:|about:blank(#|$))/.test(url)) throw new TypeError(`A web view can't show ${url}`)
      ready ??= prepare()
      await ready
      frame.src = url
    },
    reload: () => frame.reload(),
    back: () => frame.back(),
    forward: () => frame.forward(),
    run: async code => (await frame.executeScript({ code }))[0],
    on(event, listener) {
      let known = listeners.get(event)
      if (!known) {
        known = new Set()
        listeners.set(event, known)
      }
      known.add(listener)
      return () => void known.delete(listener)
    },
    close() {
      endFullScreen()
      listeners.clear()
      frame.remove()
    },
  }
}
