import { PassThrough } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import { ORIGIN, WINDOW_CLASS } from './bridge.ts'
import { Protocol } from './browser-protocol.ts'
import type { Bounds, WindowOptions } from './types.ts'
import { PageWindow, type WindowParts } from './window.ts'

const WHOLE = { x: 0, y: 0, width: 1600, height: 1000 }

afterEach(() => void vi.useRealTimers())

function partsWith(browser: object): WindowParts {
  return {
    desktop: null,
    visibleWindows: true,
    browser: async () => browser,
    resolve: async (url: string) => url,
    start: () => ({}),
    startAddress: () => '',
    ontoScreen: async (place: Bounds) => place,
    focused() {},
    isScreenFilled: () => false,
    levelsChanged: () => wait(60),
    log() {},
  } as unknown as WindowParts
}

/** A browser that opens windows, but doesn't load their pages. */
function emptyBrowser(toBrowser = new PassThrough()) {
  const session = new Protocol(new PassThrough(), toBrowser).session('page')
  const openPage = vi.fn(async (_url: string, _place: object, prepare: (page: object) => void) =>
    prepare({ targetId: 'target', session }),
  )
  return { browser: { program: {}, spareWindows: [], session: { post() {} }, openPage }, session }
}

it('requests its first page again until the page loads', async () => {
  vi.useFakeTimers()
  const toBrowser = new PassThrough()
  const asked: string[] = []
  toBrowser.on('data', text => {
    const { method, params } = JSON.parse(String(text).slice(0, -1))
    if (method === 'Page.navigate') asked.push(params.url)
  })
  const { browser, session } = emptyBrowser(toBrowser)
  const window = new PageWindow(1, { x: 0, y: 0 }, partsWith(browser))

  await window.begin('settings.html')
  await vi.advanceTimersByTimeAsync(16_000)
  expect(asked).toEqual([`${ORIGIN}/settings.html`, `${ORIGIN}/settings.html`])

  session.receive('Page.frameNavigated', { frame: { id: 'target', url: asked[0] } })
  const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }
  session.receive('Runtime.executionContextCreated', { context })
  await vi.advanceTimersByTimeAsync(100_000)
  expect(asked).toHaveLength(2)
})

// If the browser no longer knows the kind of address that our pages have, it answers ERR_ABORTED.
it.each(['ERR_INVALID_WEB_BUNDLE', 'ERR_ABORTED'])(
  'closes, and says why, if the browser refuses its first page twice with %s',
  async reason => {
    vi.useFakeTimers()
    const { browser, session } = emptyBrowser()
    const refusals = ['ERR_FAILED', reason, reason]
    vi.spyOn(session, 'send').mockImplementation(async method =>
      method === 'Page.navigate' ? { errorText: `net::${refusals.shift()}` } : {},
    )
    const window = new PageWindow(1, { x: 0, y: 0 }, { ...partsWith(browser), closed() {} })
    const loaded = expect(window.load('settings.html')).rejects.toThrow(reason)
    await vi.advanceTimersByTimeAsync(16_000)
    expect(window.isDestroyed()).toBe(false)
    await vi.advanceTimersByTimeAsync(20_000)
    expect(window.isDestroyed()).toBe(true)
    await loaded
  },
)

it('stays open if a busy browser answers each request for its page only when the next one arrives', async () => {
  vi.useFakeTimers()
  const { browser, session } = emptyBrowser()
  let answer = (_: object) => {}
  vi.spyOn(session, 'send').mockImplementation(async method => {
    if (method !== 'Page.navigate') return {}
    answer({ errorText: 'net::ERR_ABORTED' })
    return new Promise(done => {
      answer = done
    })
  })
  const window = new PageWindow(1, { x: 0, y: 0 }, partsWith(browser))
  await window.begin('settings.html')
  await vi.advanceTimersByTimeAsync(200_000)
  expect(window.isDestroyed()).toBe(false)
})

it('is opened only once if the browser is just being restarted', async () => {
  const { browser } = emptyBrowser()
  const restarted = Promise.withResolvers<object>()
  const parts = { ...partsWith(browser), browser: () => restarted.promise } as WindowParts
  const window = new PageWindow(1, { x: 0, y: 0 }, parts)
  const opening = window.begin('settings.html')
  await wait(0)
  const again = window.reopen()
  restarted.resolve(browser)
  await Promise.all([opening, again])
  expect(browser.openPage).toHaveBeenCalledTimes(1)
})

it('loads its page even if the browser ends while the window opens', async () => {
  const { browser, session } = emptyBrowser()
  const ended = async () => {
    throw Object.assign(new Error('the browser has ended'), { code: 'BROWSER_GONE' })
  }
  const browsers = [{ ...browser, openPage: ended }, browser]
  const parts = { ...partsWith({}), browser: async () => browsers.shift() } as unknown as WindowParts
  const window = new PageWindow(1, { x: 0, y: 0 }, parts)
  const loaded = window.load('settings.html')
  await wait(0)
  window.lost()
  await window.reopen()
  session.receive('Page.frameNavigated', { frame: { id: 'target', url: `${ORIGIN}/settings.html` } })
  const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }
  session.receive('Runtime.executionContextCreated', { context })
  session.receive('Page.loadEventFired', {})
  await loaded
})

it('stays hidden if the client hides it right after a restart of the browser', async () => {
  const parts = {
    ...partsWith({}),
    browser: async () => emptyBrowser().browser as object,
    desktop: { shapesWindows: true, opening: async () => null },
  }
  const window = new PageWindow(1, { x: 0, y: 0, shaped: true }, parts as unknown as WindowParts)
  await window.begin('settings.html')
  window.lost()
  await window.reopen()
  await window.hide()
  await window.showAfterRestart()
  expect(window.isVisible()).toBe(false)
})

/** Opens a window on a desktop that the window manager controls. `browser` holds what the browser knows of the window. */
async function openOnDesktop(desktop: object, options: WindowOptions = {}) {
  const { browser, session } = emptyBrowser()
  const known = {
    windowState: options.show === false ? 'minimized' : 'normal',
    canBeRestored: true,
    places: [] as object[],
  }
  const send = async (_method: string, change?: { bounds?: { windowState?: string } }) => {
    const { windowState } = change?.bounds ?? {}
    if (change?.bounds && !windowState) known.places.push(change.bounds)
    if (windowState && (known.windowState !== 'minimized' || known.canBeRestored))
      known.windowState = windowState
    return { windowId: 1, bounds: { windowState: known.windowState } }
  }
  const parts = {
    ...partsWith({ ...browser, session: { send }, scale: async () => 1 }),
    desktop: {
      opening: async () => async () => 1,
      rememberFocus: async () => async () => {},
      ...desktop,
    },
  }
  const window = new PageWindow(1, { x: 0, y: 0, ...options }, parts as unknown as WindowParts)
  await window.begin('settings.html')
  return { window, session, known }
}

it.each([
  { where: 'leaves the task bar', keepsHidden: false, marks: [['skip_taskbar', true]] },
  { where: 'stays in the task bar of XFCE', keepsHidden: true, marks: [] },
])('$where when the client hides it', async ({ keepsHidden, marks }) => {
  const set = vi.fn(async () => {})
  const find = async () => ({ set, setClass: async () => {} })
  const { window, known } = await openOnDesktop({ keepsHidden, find })
  await window.hide()
  expect(known.windowState).toBe('minimized')
  expect(set.mock.calls).toEqual(marks)
})

it('has the class of the main windows before it returns to the task bar, since KDE reads it only then', async () => {
  const steps: unknown[] = []
  const note = async (...step: unknown[]) => void steps.push(...step)
  const { window } = await openOnDesktop({ find: async () => ({ set: note, setClass: note }) })
  await window.hide()
  steps.length = 0
  await window.minimize()
  expect(steps).toEqual([WINDOW_CLASS, 'skip_taskbar', false])
})

it('stays as it is if it was opened as a window that cannot be maximised', async () => {
  const { window } = await openOnDesktop({ find: async () => null }, { maximizable: false })
  await window.maximize()
  expect(window.isMaximized()).toBe(false)
})

it.each([
  { state: 'normal', maximize: async () => {} },
  { state: 'maximized', maximize: (window: PageWindow) => window.maximize() },
])(
  'appears $state even if the desktop restores no windows, as GNOME does while it shows its overview',
  async ({ state, maximize }) => {
    const marks = new Set<string>()
    const done = async () => {}
    const onDesktop = {
      ...{ activate: done, comeHere: done, letHaveKeyboard: done, place: done, setClass: done },
      isActive: async () => false,
      set: async (mark: string, on: boolean) => void (on ? marks.add(mark) : marks.delete(mark)),
      async setThere(isThere: boolean) {
        if (isThere) known.windowState = 'normal'
        else marks.clear()
      },
    }
    const options = { width: 500, height: 400, alwaysOnTop: true, skipTaskbar: true }
    const { window, known } = await openOnDesktop({ find: async () => onDesktop }, options)
    await maximize(window)
    await window.hide()
    known.canBeRestored = false
    known.places = []
    await window.showInactive()
    expect(known.windowState).toBe(state)
    expect([...marks].sort()).toEqual(['above', 'skip_taskbar'])
    // A maximised window also needs its place, to which the desktop returns it later.
    expect(known.places).toContainEqual(expect.objectContaining({ left: 0, top: 0, width: 500, height: 400 }))
  },
)

it('waits for a busy desktop, which would otherwise look like a user who minimises the window', async () => {
  const { window, known } = await openOnDesktop({ find: async () => null }, { show: false })
  known.canBeRestored = false
  setTimeout(() => {
    known.windowState = 'normal'
  }, 1200)
  await window.showInactive()
  expect(known.windowState).toBe('normal')
})

it('stays hidden if the user closes it while it is minimised, although the browser brings it back to ask', async () => {
  const { window, session, known } = await openOnDesktop({ find: async () => null })
  window.on('close', event => {
    event.prevent()
    void window.hide()
  })
  await window.minimize()
  session.receive('Page.javascriptDialogOpening', { type: 'beforeunload' })
  await wait(10)
  known.windowState = 'normal'
  await wait(50)
  expect([known.windowState, window.isVisible()]).toEqual(['minimized', false])
})

/**
 * Opens a window at `place`. When the window returns from its maximised state, it takes the places of `steps`, one every
 * 30 ms. The page reports each place `delay` ms late.
 */
async function openRestoredIn(steps: readonly Bounds[], place: Bounds, delay = 0): Promise<PageWindow> {
  let seen = { windowState: 'normal', bounds: place }
  const session = new Protocol(new PassThrough(), new PassThrough()).session('page')
  vi.spyOn(session, 'send').mockResolvedValue({ result: {} })
  const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }
  const stand = (windowState: string, bounds: Bounds) => {
    seen = { windowState, bounds }
    const state = { visible: true, focused: true, maximized: windowState === 'maximized', bounds }
    const payload = ['e', 'state', JSON.stringify(state)].join('\u0002')
    const report = { name: 'shellSend', executionContextId: 1, payload }
    setTimeout(() => session.receive('Runtime.bindingCalled', report), delay)
  }
  const restore = async () => {
    for (const step of steps) {
      stand('normal', step)
      await wait(30)
    }
  }
  const browserSession = {
    async send(method: string, { bounds }: { bounds?: any } = {}) {
      if (method === 'Browser.getWindowForTarget') return { windowId: 1 }
      if (method === 'Browser.getWindowBounds') {
        const { x: left, y: top, width, height } = seen.bounds
        return { bounds: { windowState: seen.windowState, left, top, width, height } }
      }
      if (bounds.windowState === 'maximized') stand('maximized', WHOLE)
      else if (bounds.windowState === 'normal') void restore()
      else stand('normal', { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height })
    },
  }
  const browser = {
    program: {},
    session: browserSession,
    openPage: async (_url: string, _place: object, prepare: (page: object) => void) =>
      prepare({ targetId: 'target', session }),
  }
  const window = new PageWindow(1, place, partsWith(browser))
  await window.begin('settings.html')
  session.receive('Page.frameNavigated', { frame: { id: 'target', url: `${ORIGIN}/settings.html` } })
  session.receive('Runtime.executionContextCreated', { context })
  return window
}

it.for([0, 40])('is restored to its old size even if the page reports sizes %i ms late', async delay => {
  const place = { x: 100, y: 80, width: 600, height: 400 }
  // KDE moves the window first, and then makes it smaller. For a moment, the window is too small by its border.
  const steps = [{ ...WHOLE, x: 100, y: 80 }, { x: 104, y: 84, width: 592, height: 392 }, place]
  const window = await openRestoredIn(steps, place, delay)
  await window.maximize()
  await wait(100)
  await window.restore()
  await wait(150)
  expect(window.bounds()).toEqual(place)
})

it('is restored to its old place even if GNOME chooses another one, since the window was nearly as large as the screen', async () => {
  const place = { x: 50, y: 30, width: 1500, height: 960 }
  const window = await openRestoredIn([{ x: 1600, y: 30, width: 1530, height: 980 }], place)
  await window.maximize()
  await window.restore()
  await wait(50)
  expect(window.bounds()).toEqual(place)
})

it('is restored without a wait if the screen has become too small for its old size', async () => {
  const window = await openRestoredIn([WHOLE], { x: 100, y: 80, width: 1900, height: 1100 })
  await window.maximize()
  const start = performance.now()
  await window.restore()
  expect(performance.now() - start).toBeLessThan(500)
})

it('returns from full screen to its old place, even if its page still reports the size of the screen', async () => {
  const place = { x: 100, y: 80, width: 600, height: 400 }
  const window = await openRestoredIn([place], place, 40)
  await window.setFullScreen(true)
  await window.setFullScreen(false)
  await wait(100)
  expect(window.bounds()).toEqual(place)
})
