import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { Bridge, type BridgeOwner, ORIGIN } from './bridge.ts'
import { Protocol } from './browser-protocol.ts'

function bridgeOfNewPage() {
  const toBrowser = new PassThrough()
  const sent: string[] = []
  toBrowser.on('data', text => sent.push(JSON.parse(String(text).slice(0, -1)).method))
  const session = new Protocol(new PassThrough(), toBrowser).session('page')
  const owner = { title: 'Ground', start: () => ({}) } as unknown as BridgeOwner
  return { session, sent, bridge: new Bridge(session, 'target', owner) }
}

it('is in a new page before that may run', async () => {
  const { session, sent } = bridgeOfNewPage()
  session.tell('Runtime.runIfWaitingForDebugger')
  // Whatever still waits for its turn comes too late.
  await new Promise(setImmediate)
  expect(sent).toContain('Page.addScriptToEvaluateOnNewDocument')
  expect(sent.at(-1)).toBe('Runtime.runIfWaitingForDebugger')
})

it('loads a page anew that was there before it', async () => {
  const { session, sent, bridge } = bridgeOfNewPage()
  const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }
  session.receive('Runtime.executionContextCreated', { context })
  await new Promise(setImmediate)
  expect(sent.at(-1)).toBe('Page.reload')
  expect(bridge.hasDocument).toBe(false)
})
