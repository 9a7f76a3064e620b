import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import type { WebView } from '#shell/page'
import { shell } from '#shell/page'

const PREFIX = 'VemloAPI@'
const TICKET = /^\S{1,512}$/
/** The browser's word for a page whose place another one has taken before it came. */
const REPLACED = -3

interface SignInPageOptions {
  readonly address: string
  /** Run in each document of the page, in a world of its own. */
  readonly script?: string
  /** What a page of this host says to the client, without the prefix; all else that it writes is its own affair. */
  readonly onMessage: (message: string, level: number) => void
  readonly onLoaded?: () => void
  /** The page could not be had. */
  readonly onFailed?: () => void
  readonly onNewWindow?: (url: string) => void
}

/** Shows a sign-in page of the service in the element that the reference is given to. */
export function useSignInPage(options: SignInPageOptions): {
  frameRef: RefObject<HTMLDivElement | null>
  load: () => void
  /** What is typed goes to the page. */
  focus: () => void
} {
  const frameRef = useRef<HTMLDivElement>(null)
  const viewRef = useRef<WebView>(undefined)
  const { address, script } = options
  const onMessage = useEffectEvent(options.onMessage)
  const onLoaded = useEffectEvent(() => options.onLoaded?.())
  const onFailed = useEffectEvent(() => options.onFailed?.())
  const onNewWindow = useEffectEvent((url: string) => options.onNewWindow?.(url))

  // Before the first paint: the code is what the user waits for.
  useLayoutEffect(() => {
    const { origin } = new URL(address)
    // Any other page could sign the user in to an account that is not his, so none is heard.
    let trusted = false
    /** What is heard may come from each frame, and nobody tells from which. */
    let hasForeignFrame = false
    /** The browser's own page about the trouble is what is shown; another try that it gives up leaves it there. */
    let failed = false
    let aborted = false
    let isComing = false
    const view = shell.createWebView({ partition: 'sign-in' })
    const ends = [
      view.on('loadstart', ({ isTopLevel }) => {
        if (!isTopLevel) return
        aborted = false
        isComing = true
      }),
      view.on('loadcommit', ({ url, isTopLevel }) => {
        const isOwn = URL.parse(url)?.origin === origin
        if (!isTopLevel) {
          // One without an address of its own is the work of the page.
          if (!isOwn && /^https?:/.test(url)) hasForeignFrame = true
          return
        }
        trusted = isOwn
        failed = aborted
        // Without a start, only the address of the same page has changed.
        if (isComing) hasForeignFrame = false
        isComing = false
      }),
      view.on('loadabort', ({ isTopLevel, code }) => {
        if (!isTopLevel || code === REPLACED) return
        aborted = true
        onFailed()
      }),
      view.on('loadstop', () => {
        if (!trusted || failed) return
        // Scripts that the browser puts in by itself come too late on a busy machine, and then not at all.
        if (script) view.run(script).catch(error => console.warn('[useSignInPage]', error))
        onLoaded()
      }),
      view.on('console', ({ message, level }) => {
        if (trusted && !hasForeignFrame && message.startsWith(PREFIX))
          onMessage(message.slice(PREFIX.length), level)
      }),
      view.on('newwindow', ({ url }) => onNewWindow(url)),
    ]
    viewRef.current = view
    frameRef.current?.append(view.element)
    void view.load(address)
    return () => {
      for (const end of ends) end()
      view.close()
    }
  }, [address, script])

  return {
    frameRef,
    load: () => void viewRef.current?.load(address),
    focus: () => viewRef.current?.element.focus(),
  }
}

/** Whether a page's word can be a service ticket. */
export function isTicket(text: string): boolean {
  return TICKET.test(text)
}
