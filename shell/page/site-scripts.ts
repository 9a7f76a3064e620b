import { READER } from '../transport.ts'
import { FOLLOW_FULL_SCREEN } from './fill-screen.ts'
import type { WebViewOptions } from './types.ts'

export const WEB = ['http://*/*', 'https://*/*']

/**
 * Stops the browser's own zoom by keys and wheel. It would enlarge the pages of all windows, and they would stay
 * enlarged.
 */
const KEEP_ZOOM = `
  addEventListener('wheel', event => event.ctrlKey && event.preventDefault(), { passive: false })
  addEventListener('keydown', event => {
    if (!event.ctrlKey || !/^[-+=_]$/.test(event.key)) return
    event.preventDefault()
    const isDocument = document.querySelector('embed[type="application/x-google-chrome-pdf"]')
    if (isDocument) parent.postMessage({ zoom: event.key }, '${READER}')
  }, true)`

/**
 * Reports clicks and keys in the browser's PDF viewer. The viewer sends them to the site's page, since scripts for
 * sites don't run in the viewer.
 */
const HEAR_READER = `
  addEventListener('message', ({ isTrusted, origin, data }) => {
    if (isTrusted && origin === '${READER}' && data?.press) send({ readerPress: data.press })
  })`

interface SiteScript {
  readonly name: string
  readonly urlPatterns: readonly string[]
  readonly js: { readonly code: string }
  readonly runAt: 'document-start' | 'document-end'
  readonly allFrames: boolean
}

/**
 * Returns a site's scripts in the form that the browser needs. Each script runs only once in a document. Its messages
 * begin with `secret`, which proves that they aren't from the site.
 */
export function siteScripts(secret: string, given: WebViewOptions['scripts'] = []): SiteScript[] {
  const scripts: typeof given = [
    { name: 'full-screen', urlPatterns: WEB, code: FOLLOW_FULL_SCREEN, allFrames: true },
    { name: 'zoom', urlPatterns: WEB, code: KEEP_ZOOM, allFrames: true },
    { name: 'reader', urlPatterns: WEB, code: HEAR_READER, allFrames: true },
    ...given,
  ]
  return scripts.map(({ name, urlPatterns, code, runAt = 'document-start', allFrames = false }) => {
    const send = `const send = data => console.info('${secret}' + JSON.stringify(data))`
    const once = `if (!globalThis['ran ${name}']) { globalThis['ran ${name}'] = true; ${send}; ${code}\n}`
    return { name, urlPatterns, js: { code: once }, runAt, allFrames }
  })
}

/** Returns code to run in all frames. The code starts the scripts that belong in a frame and have not run there yet. */
export function runAnew(scripts: readonly SiteScript[]): string {
  const parts = scripts.map(({ urlPatterns, js, allFrames }) => {
    // In `urlPatterns`, an address without a port stands for any port. The browser's `URLPattern` needs a "*" for that.
    const patterns = urlPatterns.map(pattern => pattern.replace(/^([\w*]+:\/\/[^/:]+)\//, '$1:*/'))
    const fits = `${JSON.stringify(patterns)}.some(pattern => new URLPattern(pattern).test(location.href))`
    return `if (${allFrames || 'self === top'} && ${fits}) { ${js.code} }`
  })
  return parts.join('\n')
}
