import { PassThrough } from 'node:stream'
import { afterEach, expect, it, vi } from 'vitest'
import { ORIGIN } from './bridge.ts'
import { Protocol } from './browser-protocol.ts'
import { PageWindow, type WindowParts } from './window.ts'

afterEach(() => void vi.useRealTimers())

it('requests its first page again until the page loads', async () => {
  vi.useFakeTimers()
  const toBrowser = new PassThrough()
  const asked: string[] = []
  toBrowser.on('data', text => {
    const { method, params } = JSON.parse(String(text).slice(0, -1))
    if (method === 'Page.navigate') asked.push(params.url)
  })
  const session = new Protocol(new PassThrough(), toBrowser).session('page')
  const browser = {
    program: {},
    openPage: async (_url: string, _place: object, prepare: (page: object) => void) =>
      prepare({ targetId: 'target', session }),
  }
  const window = new PageWindow(1, { x: 0, y: 0 }, {
    desktop: null,
    browser: async () => browser,
    resolve: async (url: string) => url,
    start: () => ({}),
    startAddress: () => '',
    focused() {},
    log() {},
  } as unknown as WindowParts)

  await window.begin('settings.html')
  await vi.advanceTimersByTimeAsync(16_000)
  expect(asked).toEqual([`${ORIGIN}/settings.html`, `${ORIGIN}/settings.html`])

  session.receive('Page.frameNavigated', { frame: { id: 'target', url: asked[0] } })
  const context = { id: 1, origin: ORIGIN, auxData: { frameId: 'target', isDefault: true } }
  session.receive('Runtime.executionContextCreated', { context })
  await vi.advanceTimersByTimeAsync(100_000)
  expect(asked).toHaveLength(2)
})
