import { expect, it, vi } from 'vitest'
import { ENTRY_END, FIELD_END, TO_PAGE } from '../transport.ts'
import { encode } from '../wire.ts'

it('keeps messages for later listeners only while the page is loading', async () => {
  vi.useFakeTimers({ now: 0 })
  const message = (channel: string) => [TO_PAGE.message, channel, encode('word')].join(FIELD_END)
  let receive = (_packet: string) => {}
  vi.stubGlobal('shellHost', {
    onPacket(listener: typeof receive) {
      receive = listener
      listener([message('link'), message('old')].join(ENTRY_END))
    },
  })
  vi.advanceTimersByTime(15_000)
  const { listen } = await import('./bridge.ts')
  const heard = vi.fn()
  listen('link', heard)
  await null
  expect(heard).toHaveBeenCalledWith('word')

  vi.advanceTimersByTime(10_000)
  receive(message('new'))
  const late = vi.fn()
  listen('old', late)
  listen('new', late)
  await null
  expect(late).not.toHaveBeenCalled()
})

it('passes all earlier messages to a new listener, even if it throws an error for the first one', async () => {
  vi.useRealTimers()
  vi.resetModules()
  const message = (text: string) => [TO_PAGE.message, 'link', encode(text)].join(FIELD_END)
  vi.stubGlobal('shellHost', {
    onPacket: (listener: (packet: string) => void) =>
      listener([message('one'), message('two')].join(ENTRY_END)),
  })
  const reported = vi.fn()
  vi.stubGlobal('reportError', reported)
  const { listen } = await import('./bridge.ts')
  const heard = vi.fn(() => {
    throw new Error('bad message')
  })
  listen('link', heard)
  await null
  expect(heard.mock.calls).toEqual([['one'], ['two']])
  expect(reported).toHaveBeenCalledTimes(2)
})
