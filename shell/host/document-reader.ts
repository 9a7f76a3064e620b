import { READER } from '../transport.ts'
import type { Session } from './browser-protocol.ts'

/**
 * Runs in the reader, which counts on the tabs of a browser: its links would lead nowhere, and what its buttons leave of
 * the keys would shrink or print the client's own windows.
 */
const MENDS = `(() => {
  if (globalThis.isMended) return
  globalThis.isMended = true
  const viewer = () => document.querySelector('pdf-viewer')
  const zoom = key => viewer()?.viewport[/[-_]/.test(key) ? 'zoomOut' : 'zoomIn']()
  // From the document itself, which keeps these keys from the browser.
  addEventListener('message', ({ data }) => data?.zoom && zoom(data.zoom))

  const press = ({ key = '', ctrlKey, metaKey, altKey }) =>
    parent.postMessage({ press: { key, ctrlKey, metaKey, altKey } }, '*')
  addEventListener('pointerdown', press, true)
  addEventListener('keydown', event => {
    const { key, altKey } = event
    const control = (event.ctrlKey || event.metaKey) && !altKey
    if (control && /^[-+=_]$/.test(key)) zoom(key)
    else if (key === 'Escape') {
      const isInDialog = event.composedPath().some(({ localName }) => localName === 'dialog')
      if (!isInDialog) press(event)
      return
    } else if (/^F\\d+$/.test(key) || (control && /^[^acvxyz0]$/i.test(key)) || (altKey && /^Arrow/.test(key))) press(event)
    else return
    event.preventDefault()
  }, true)

  const lead = url => void open(url, '_blank', 'noopener')
  chrome.tabs.create = ({ url }) => lead(url)
  const mendLinks = () => {
    const api = viewer()?.browserApi
    if (api) api.navigateInCurrentTab = lead
    else setTimeout(mendLinks, 50)
  }
  mendLinks()
})()`

/** For each document that a site shows from now on. The browser must tell of its frames. */
export function mendReaders(browser: Session, sessionOf: (id: string) => Session): void {
  const mend = async ({ targetInfo: { targetId, type, url } }: any) => {
    if (type !== 'iframe' || !url.startsWith(READER)) return
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    await sessionOf(sessionId).send('Runtime.evaluate', { expression: MENDS })
    browser.tell('Target.detachFromTarget', { sessionId })
  }
  for (const event of ['Target.targetCreated', 'Target.targetInfoChanged']) {
    browser.on(event, change => void mend(change).catch(() => {})) // it is just closing
  }
}
