import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { Bridge, type BridgeOwner } from './bridge.ts'
import { Protocol } from './browser-protocol.ts'

it('is in a new page before that may run', async () => {
  const toBrowser = new PassThrough()
  const sent: string[] = []
  toBrowser.on('data', text => sent.push(JSON.parse(String(text).slice(0, -1)).method))
  const session = new Protocol(new PassThrough(), toBrowser).session('page')
  const owner = { title: 'Ground', start: () => ({}) } as unknown as BridgeOwner
  new Bridge(session, 'target', owner)
  session.tell('Runtime.runIfWaitingForDebugger')
  // Whatever still waits for its turn comes too late.
  await new Promise(setImmediate)
  expect(sent).toContain('Page.addScriptToEvaluateOnNewDocument')
  expect(sent.at(-1)).toBe('Runtime.runIfWaitingForDebugger')
})
