import { keepText } from '../../../foundation/keep-text.ts'
import { loginBus } from '../../../store/buses.ts'
import { store } from '../../../store/index.ts'
import type { Drawn, LastLook, LastLookKey } from './look.ts'

const KEY: LastLookKey = 'last_look'
const FIRST_SCREEN = '#/list/all'
const LOOK_MS = 5000
const CHANGES = { subtree: true, childList: true, attributes: true, characterData: true }
/** What does or loads something, and tips, which are shown once. */
const LEFT_OUT = 'script, style, link, iframe, video, audio, object, embed, .common-tips-wrap'

/** Remembers the first screen for the next start, as long as its user is signed in. */
export function keepLastLook(): void {
  let hasChanged = true
  // One change is enough to look again; until then the others need not be told.
  const observer = new MutationObserver(() => {
    hasChanged = true
    observer.disconnect()
  })
  setInterval(() => {
    if (!hasChanged) return
    hasChanged = false
    observer.observe(document.body, CHANGES)
    requestIdleCallback(keep)
  }, LOOK_MS)
  loginBus.on('logout', () => localStorage.removeItem(KEY))
}

function keep(): void {
  const { hash } = location
  const frame = document.querySelector('.homelayout-wrapper')
  if (!frame?.querySelector('.list-row') || hash !== FIRST_SCREEN || !store.getState().user.isLogin) return
  // What is chosen now, or has failed, won't be so then.
  if (frame.querySelector('.list-row.selected, [role="alert"]')) return
  const [drawn] = toDrawn(frame)
  // The window's address tells whose it is.
  const uid = new URLSearchParams(location.search).get('uid')
  const { cssText: style } = document.documentElement.style
  if (drawn && uid) keepText(KEY, JSON.stringify({ uid, hash, style, drawn } satisfies LastLook))
}

function toDrawn(node: Node): Drawn[] {
  if (node instanceof Text) return [node.data]
  if (!(node instanceof Element) || node.matches(LEFT_OUT)) return []
  const attributes: Record<string, string> = {}
  for (const { name, value } of node.attributes) {
    // Addresses of pictures in the cloud end.
    const isPassing = name === 'src' && !/^(data:image\/|\/assets\/)/.test(value)
    if (!/^(on|id$|aria-)/.test(name) && !isPassing) attributes[name] = value
  }
  return [{ name: node.localName, attributes, inside: [...node.childNodes].flatMap(toDrawn) }]
}
