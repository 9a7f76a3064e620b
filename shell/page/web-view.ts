import type { WebView, WebViewEvents, WebViewOptions } from './types.ts'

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

export function createWebView(options: WebViewOptions): WebView {
  const frame = document.createElement('controlledframe') as ControlledFrame
  const listeners = new Map<string, Set<(event: any) => void>>()
  const emit = <E extends keyof WebViewEvents>(name: E, detail: WebViewEvents[E]) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(detail)
  }
  frame.partition = options.partition
  frame.style.border = '0'

  for (const name of ['loadstart', 'loadcommit', 'loadabort'] as const) {
    frame.addEventListener(name, (event: any) => {
      const { url, isTopLevel, code, reason } = event
      emit(name, { url, isTopLevel, code, reason })
    })
  }
  frame.addEventListener('loadstop', () => emit('loadstop', undefined))
  frame.addEventListener('consolemessage', (event: any) => {
    const { level, message, sourceURL, sourceId } = event.consoleMessage ?? event
    emit('console', { level: LEVELS[level] ?? Number(level), message, url: sourceURL ?? sourceId ?? '' })
  })
  frame.addEventListener('newwindow', (event: any) => {
    event.window?.discard?.()
    emit('newwindow', { url: event.targetUrl })
  })
  frame.addEventListener('permissionrequest', (event: any) => {
    // Foreign pages get no rights; a download goes to whoever listens, never to the disk.
    event.request?.deny?.()
    if (event.permission === 'download') emit('download', { url: event.request.url })
  })
  // A dialog would stop the page for good: nobody sees it.
  frame.addEventListener('dialog', (event: any) => event.dialog?.cancel?.())

  /** The element has its functions only while it stands in a document. */
  let ready: Promise<void> | null = null
  const prepare = async () => {
    const { scripts = [], userAgent } = options
    if (scripts.length) {
      await frame.addContentScripts(
        scripts.map(({ name, urlPatterns, code, runAt = 'document-start', allFrames = false }) => ({
          name,
          urlPatterns,
          js: { code },
          runAt,
          allFrames,
        })),
      )
    }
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
      listeners.clear()
      frame.remove()
    },
  }
}
