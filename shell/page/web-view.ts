import { ask } from './bridge.ts'
import { fillScreen } from './fill-screen.ts'
import type { Off, SiteDialog, WebView, WebViewEvents, WebViewOptions } from './types.ts'

/** The browser's element for foreign sites, as far as it is used here. */
interface ControlledFrame extends HTMLElement {
  src: string
  partition: string
  readonly request?: {
    createWebRequestInterceptor(options: { urlPatterns: URLPattern[]; blocking?: boolean }): EventTarget
  }
  addContentScripts(scripts: object[]): Promise<void>
  executeScript(script: { code: string; allFrames?: boolean; runAt?: 'document_start' }): Promise<unknown[]>
  setUserAgentOverride?(userAgent: string): Promise<void>
  back(): Promise<boolean>
  forward(): Promise<boolean>
  canGoBack(): Promise<boolean>
  canGoForward(): Promise<boolean>
  reload(): void
  stop(): void
}

const WEB = ['http://*/*', 'https://*/*']
/** Levels of the console, by their names in the browser's events. */
const LEVELS: Readonly<Record<string, number>> = { verbose: -1, info: 0, warning: 1, error: 2 }

/** The browser lays its own question over the window, until the page loads anew. */
const LOGIN_WANTED = -338

/** A page that is silent for longer hangs. */
const PATIENCE_MS = 3000

/** The browser lets sites ask for them only right after a click or a key. */
const ALLOWED = ['fullscreen', 'clipboardSanitizedWrite']

/** Gives the key back its usual meaning. */
const FOLLOW_FULL_SCREEN = `
  document.addEventListener('fullscreenchange', () => {
    if (self === top && !document.fullscreenElement) tell('left full screen')
  })
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && document.fullscreenElement) document.exitFullscreen()
  }, true)
  // The buttons of the browser's own player keep the keys to themselves.
  for (const name of ['fullscreenchange', 'play', 'pause', 'volumechange', 'seeked']) {
    document.addEventListener(name, () => {
      const { activeElement, fullscreenElement } = document
      if (!fullscreenElement || !(activeElement instanceof HTMLMediaElement)) return
      activeElement.focus({ preventScroll: true })
      // A film that is the whole document can't have it.
      if (!activeElement.matches(':focus')) activeElement.blur()
    }, true)
  }`

/** What takes up a window that another site has opened. */
const adopters = new WeakMap<WebView, (attach: (frame: HTMLElement) => unknown) => Promise<void>>()

export function createWebView(options: WebViewOptions): WebView {
  const frame = document.createElement('controlledframe') as ControlledFrame
  const listeners = new Map<string, Set<(event: any) => void>>()
  const emit = <E extends keyof WebViewEvents>(name: E, detail: WebViewEvents[E]) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(detail)
  }
  /**
   * The console is the only way out for a script in a foreign site. The site can't read what it says there, so it never
   * learns the word that our lines begin with.
   */
  const secret = crypto.randomUUID()
  let address = ''
  let leaveScreen: Off | null = null
  const endFullScreen = () => {
    if (!leaveScreen) return
    leaveScreen()
    leaveScreen = null
    emit('fullscreen', { isFull: false })
  }
  frame.partition = options.partition
  frame.style.border = '0'

  const scripts = [
    { name: 'full-screen', urlPatterns: WEB, code: FOLLOW_FULL_SCREEN, allFrames: true },
    ...(options.scripts ?? []),
  ].map(({ name, urlPatterns, code, runAt = 'document-start', allFrames = false }) => {
    const tell = `const tell = data => console.info('${secret}' + JSON.stringify(data))`
    const once = `if (!globalThis['ran ${name}']) { globalThis['ran ${name}'] = true; ${tell}; ${code}\n}`
    return { name, urlPatterns, js: { code: once }, runAt, allFrames }
  })
  const execute = (code: string, allFrames = false) => {
    spendClick()
    return frame.executeScript({ code, allFrames })
  }
  /** The browser forgets the scripts of a view whose site has a process already, for another view. */
  const runForgotten = () => {
    const code = scripts.map(({ urlPatterns, js, allFrames }) => {
      // For scripts, a pattern without a port means any port.
      const patterns = urlPatterns.map(pattern => pattern.replace(/^([\w*]+:\/\/[^/:]+)\//, '$1:*/'))
      const fits = `${JSON.stringify(patterns)}.some(pattern => new URLPattern(pattern).test(location.href))`
      return `if (${allFrames || 'self === top'} && ${fits}) { ${js.code} }`
    })
    execute(code.join('\n'), true).catch(() => {})
  }
  /** Another site has opened it, and its first page was on its way before anybody could watch its requests. */
  let isAdopted = false
  let isUnwatched = false
  let forgottenTimer: ReturnType<typeof setTimeout> | undefined

  for (const name of ['loadstart', 'loadcommit', 'loadabort'] as const) {
    frame.addEventListener(name, (event: any) => {
      const { url, isTopLevel, code, reason } = event
      if (name === 'loadabort' && isTopLevel && isUnwatched && code === LOGIN_WANTED) {
        // Now the login comes to us.
        isUnwatched = false
        frame.reload()
        return
      }
      if (name === 'loadcommit' && isTopLevel) {
        address = url
        endFullScreen()
        refuseLogin()
      }
      if (name === 'loadcommit') {
        clearTimeout(forgottenTimer)
        forgottenTimer = setTimeout(runForgotten, isTopLevel ? 0 : 200)
      }
      emit(name, { url, isTopLevel, code, reason })
    })
  }
  frame.addEventListener('loadstop', () => {
    // A page that was still coming may have missed them once more.
    runForgotten()
    emit('loadstop', undefined)
  })
  frame.addEventListener('exit', (event: any) => {
    endFullScreen()
    emit('exit', { reason: event.reason })
  })
  frame.addEventListener('consolemessage', (event: any) => {
    const { level, message, sourceURL, sourceId } = event.consoleMessage ?? event
    if (!message.startsWith(secret)) {
      emit('console', { level: LEVELS[level] ?? Number(level), message, url: sourceURL ?? sourceId ?? '' })
      return
    }
    const data = JSON.parse(message.slice(secret.length))
    if (data === 'left full screen') endFullScreen()
    else emit('message', { data })
  })
  frame.addEventListener('newwindow', (event: any) => {
    const { targetUrl: url, window } = event
    let isHeld = false
    const hold = () => {
      event.preventDefault()
      isHeld = true
      return {
        discard: () => window.discard(),
        attach: (view: WebView) => adopters.get(view)!(element => window.attach(element)),
      }
    }
    emit('newwindow', { url, hold })
    if (!isHeld) window?.discard?.()
  })
  frame.addEventListener('permissionrequest', (event: any) => {
    const { permission, request } = event
    // Foreign pages get no other rights; a download goes to whoever listens, never to the disk.
    if (ALLOWED.includes(permission)) {
      if (permission === 'fullscreen' && !leaveScreen) {
        leaveScreen = fillScreen(frame, () => execute('document.exitFullscreen()'))
        emit('fullscreen', { isFull: true })
      }
      return request.allow()
    }
    request?.deny?.()
    if (permission === 'download') emit('download', { url: request.url })
  })
  // A click that comes just as the site fills the screen lands on the element, which then keeps the keys from the site.
  frame.addEventListener('pointerdown', () =>
    setTimeout(() => {
      frame.blur()
      frame.focus()
    }),
  )
  frame.addEventListener('dialog', (event: any) => {
    const { dialog, messageType, messageText, defaultPromptText } = event
    // One that nobody sees would stop the page for good.
    if (!listeners.get('dialog')?.size) return dialog?.cancel?.()
    event.preventDefault()
    const answer: SiteDialog['answer'] = (isAgreed, text = '') => {
      if (isAgreed) dialog.ok(text)
      else dialog.cancel()
    }
    emit('dialog', { kind: messageType, text: messageText, preset: defaultPromptText ?? '', answer })
  })

  let login: { place: string; isPage: boolean; given: Promise<object>; refusal: AbortController } | null =
    null
  const refuseLogin = () => {
    login?.refusal.abort()
    login = null
  }
  const openLogin = (place: string, host: string) => {
    const { promise: given, resolve } = Promise.withResolvers<object>()
    const refusal = new AbortController()
    login = { place, isPage: false, given, refusal }
    const answer: SiteDialog['answer'] = (isAgreed, username = '', password = '') => {
      // In a window that a site has opened, the browser itself would ask once more for the page.
      if (!isAgreed && isAdopted && login?.refusal === refusal && login.isPage) frame.stop()
      if (login?.refusal === refusal) login = null
      if (isAgreed) resolve({ username, password })
      else refusal.abort()
    }
    emit('dialog', { kind: 'login', host, text: '', preset: '', answer })
  }
  /**
   * The browser would ask over the whole window, as often as the site likes, and nothing there could be clicked meanwhile.
   * What a page loads from the same place shares one answer.
   */
  const takeLogin = (event: any) => {
    const { isProxy, realm } = event.response.auth
    // No site can make a proxy ask.
    if (isProxy) return
    const { url, type } = event.request
    const { host } = new URL(url)
    const place = `${host} ${realm}`
    // Where the user wants to go counts more than what the page before it still loads.
    const isPage = type === 'main-frame'
    if (isPage && login?.place !== place) refuseLogin()
    if (!login && listeners.get('dialog')?.size) openLogin(place, host)
    if (login?.place !== place) return event.preventDefault()
    login.isPage ||= isPage
    event.setCredentials(login.given, { signal: login.refusal.signal })
  }

  /** The element has its functions only while it stands in a document. */
  let ready: Promise<void> | null = null
  /** The browser keeps who watches requests, and with him the whole view, until he leaves. */
  const unwatch: Off[] = []
  const watch = (name: string, patterns: readonly string[], listener: (event: any) => void) => {
    const requests = frame.request?.createWebRequestInterceptor({
      urlPatterns: patterns.map(pattern => new URLPattern(pattern)),
      blocking: name === 'authrequired',
    })
    requests?.addEventListener(name, listener)
    unwatch.push(() => requests?.removeEventListener(name, listener))
  }
  const prepare = async (userAgent: string | undefined) => {
    const { watchedRequests = [] } = options
    // The browser changes what it gets.
    await frame.addContentScripts(structuredClone(scripts))
    if (userAgent) await frame.setUserAgentOverride?.(userAgent)
    // It may have closed meanwhile.
    if (watchedRequests.length === 0 || !frame.isConnected) return
    watch('beforerequest', watchedRequests, ({ request: { url, method } }) =>
      emit('request', { url, method }),
    )
  }

  const view: WebView = {
    element: frame,
    get url() {
      return address
    },
    async load(url) {
      if (!frame.isConnected) throw new Error('Append the element of the web view first')
      if (!/^(https?:|about:blank(#|$))/.test(url)) throw new TypeError(`A web view can't show ${url}`)
      if (!ready) watch('authrequired', WEB, takeLogin)
      ready ??= prepare(options.userAgent)
      await ready
      frame.src = url
    },
    reload: () => frame.reload(),
    back: () => frame.back(),
    forward: () => frame.forward(),
    canGoBack: async () => frame.canGoBack(),
    canGoForward: async () => frame.canGoForward(),
    answers: () => {
      const ask = async () => frame.executeScript({ code: '', runAt: 'document_start' })
      const isAnswer = () => true
      const late = new Promise<boolean>(done => setTimeout(done, PATIENCE_MS, false))
      // Also a refusal is an answer.
      return Promise.race([ask().then(isAnswer, isAnswer), late])
    },
    run: async (code, { allFrames = false } = {}) => (await execute(code, allFrames))[0],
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
      for (const leave of unwatch) leave()
      frame.remove()
    },
  }
  adopters.set(view, async attach => {
    if (!frame.isConnected) throw new Error('Append the element of the web view first')
    isAdopted = true
    isUnwatched = true
    watch('authrequired', WEB, takeLogin)
    await attach(frame)
    // Another name for the browser would make the page load twice.
    ready = prepare(undefined)
    await ready
  })
  return view
}

/**
 * Right after a click on our page, code from it would count as a click in the site as well, and the site could fill the
 * screen on its own. A click is spent once it is handed on, if only to the page that had it.
 */
function spendClick(): void {
  const toItself = { targetOrigin: location.origin, delegate: 'payment' }
  if (navigator.userActivation.isActive) postMessage(null, toItself)
}

export async function siteCookies(partition: string, url: string): Promise<string> {
  const view = createWebView({ partition })
  view.element.style.cssText = 'position: fixed; width: 0; height: 0'
  document.body.append(view.element)
  try {
    const mark = crypto.randomUUID()
    const shown = new Promise<void>(done => view.on('loadstop', done))
    await view.load(`about:blank#${mark}`)
    await shown
    return await ask('siteCookies', [mark, url])
  } finally {
    view.close()
  }
}
