// A foreign site in a window of its own: its title, the buttons of the window, and no address bar.
import { ask } from './bridge.ts'
import { shell } from './index.ts'

const url = new URLSearchParams(location.search).get('url')!
/** Until the site has a name. The rest of its address is nothing to read, and may tell who the user is. */
const { host } = new URL(url)
const title = document.getElementById('title')!
const view = shell.createWebView({ partition: 'persist:foreign' })

const showTitle = async () => {
  const name = await view.run('document.title').catch(() => null)
  const text = String(name || host)
  title.textContent = text
  title.title = text
  document.title = text
}
view.on('loadcommit', ({ isTopLevel }) => {
  if (isTopLevel) void showTitle()
})
view.on('loadstop', showTitle)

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

/** A site must not fill the screen with windows. */
const PAUSE_MS = 1000
let lastOpened = Number.NEGATIVE_INFINITY
view.on('newwindow', event => {
  if (performance.now() - lastOpened < PAUSE_MS) return
  lastOpened = performance.now()
  void ask('foreign.open', [event.url])
})
view.on('download', event => void ask('foreign.download', [event.url]))

for (const action of ['minimize', 'maximize', 'close'] as const) {
  document.getElementById(action)!.addEventListener('click', () => void ask(`foreign.${action}`, []))
}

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
