import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { Bridge, type BridgeOwner, ORIGIN } from './bridge.ts'
import { Protocol } from './browser-protocol.ts'

/** `shellHost` is the type of the bridge in the page: "undefined" if the page has no bridge. */
function bridgeOfNewPage(shellHost = 'object') {
  const toBrowser = new PassThrough()
  const fromBrowser = new PassThrough()
  const sent: string[] = []
  toBrowser.on('data', text => {
    const { id, method } = JSON.parse(String(text).slice(0, -1))
    sent.push(method)
    const value = method === 'Runtime.evaluate' ? shellHost : undefined
    fromBrowser.write(`${JSON.stringify({ id, result: { result: { value } } })}\0`)
  })
  const session = new Protocol(fromBrowser, toBrowser).session('page')
  const owner = {
    title: 'Ground',
    start: () => ({}),
    startAddress: () => '',
    navigated() {},
  } as unknown as BridgeOwner
  return { session, sent, bridge: new Bridge(session, 'target', owner) }
}

it('sets up the bridge in a new page before the page may run', async () => {
  const { session, sent } = bridgeOfNewPage()
  session.post('Runtime.runIfWaitingForDebugger')
  // The bridge must send its messages immediately. Otherwise they would reach the page too late.
  await new Promise(setImmediate)
  expect(sent).toContain('Page.addScriptToEvaluateOnNewDocument')
  expect(sent.at(-1)).toBe('Runtime.runIfWaitingForDebugger')
})

const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }

it('reloads a page that began before the bridge was ready', async () => {
  const { session, sent, bridge } = bridgeOfNewPage()
  session.receive('Runtime.executionContextCreated', { context })
  await new Promise(setImmediate)
  expect(sent.at(-1)).toBe('Page.reload')
  expect(bridge.hasDocument).toBe(false)
})

it.each([
  ['object', false],
  ['undefined', true],
])('reloads a page only if its bridge is missing (`typeof shellHost` is "%s")', async (shellHost, again) => {
  const { session, sent } = bridgeOfNewPage(shellHost)
  session.receive('Page.frameNavigated', { frame: { id: 'target', url: `${ORIGIN}/index.html` } })
  session.receive('Runtime.executionContextCreated', { context })
  await new Promise(done => setTimeout(done, 20))
  expect(sent.includes('Page.reload')).toBe(again)
})
