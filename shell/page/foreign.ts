// A foreign site in a window of its own: its title, the buttons of the window, and no address bar.
import { ask } from './bridge.ts'
import { shell } from './index.ts'

const url = new URLSearchParams(location.search).get('url')!
/** Until the site has a name. The rest of its address is nothing to read, and may tell who the user is. */
const { host } = new URL(url)
const title = document.getElementById('title')!
/**
 * Tells the title and the user's clicks over the console, which the site itself can't read. Code that is run in the view
 * would count as a click: the browser would let the site open windows.
 */
const secret = crypto.randomUUID()
const tellings = `(() => {
  const tell = (what, text) => console.debug(${JSON.stringify(secret)} + what + text)
  for (const name of ['pointerup', 'keydown']) {
    addEventListener(name, event => event.isTrusted && tell('!', ''), { capture: true })
  }
  if (self !== top) return
  let last
  const look = () => {
    if (document.title !== last) tell('=', (last = document.title))
  }
  look()
  new MutationObserver(look).observe(document, { subtree: true, childList: true, characterData: true })
})()`
const scripts = [
  { name: secret, urlPatterns: ['http://*/*', 'https://*/*'], code: tellings, allFrames: true },
]
const view = shell.createWebView({ partition: 'persist:foreign', scripts })

const showTitle = (name: string) => {
  const text = name || host
  title.textContent = text
  title.title = text
  document.title = text
}
/** So long after a click the browser takes what a site does for the user's wish. */
const CLICK_MS = 5000
let lastClick = Number.NEGATIVE_INFINITY
view.on('console', ({ message }) => {
  if (!message.startsWith(secret)) return
  if (message.at(secret.length) === '!') lastClick = performance.now()
  else showTitle(message.slice(secret.length + 1))
})

const showLoading = (on: boolean) => document.body.classList.toggle('loading', on)
view.on('loadstart', ({ isTopLevel }) => {
  if (isTopLevel) showLoading(true)
})
view.on('loadstop', () => showLoading(false))

/** Another address took its place, or it became a download. */
const REPLACED = -3
const problem = document.getElementById('problem')!
let wanted = url
view.on('loadabort', ({ isTopLevel, code, url }) => {
  if (!isTopLevel || code === REPLACED) return
  wanted = url
  problem.hidden = false
})
document.getElementById('retry')!.addEventListener('click', () => {
  problem.hidden = true
  void view.load(wanted)
})

view.on('newwindow', event => void ask('foreign.open', [event.url]))
view.on('download', event => {
  if (performance.now() - lastClick < CLICK_MS) void ask('foreign.download', [event.url])
})

for (const action of ['minimize', 'maximize', 'close'] as const) {
  document.getElementById(action)!.addEventListener('click', () => void ask(`foreign.${action}`, []))
}

function tellOutline(): void {
  const { maximized } = shell.windowState
  document.body.classList.toggle('maximized', maximized)
  const size = { width: innerWidth, height: innerHeight }
  shell.setOutline([{ x: 0, y: 0, ...size, radius: maximized ? 0 : 8 }]).catch(() => {}) // it is just closing
}
tellOutline()
addEventListener('resize', tellOutline)
shell.windowState.onChange(tellOutline)

view.element.id = 'site'
document.body.append(view.element)
title.textContent = host
// Its storage is there once it shows something, and the site must find the cookies at its first request.
const mark = crypto.randomUUID()
const shown = new Promise<void>(done => {
  const off = view.on('loadstop', () => {
    off()
    done()
  })
})
await view.load(`about:blank#${mark}`)
await shown
await ask('foreign.signIn', [mark]).catch(console.error)
await view.load(url)
