import { expect, it } from 'vitest'
import type { BridgeHandlers } from '#shared/bridge-methods.ts'
import { handlersOf } from '../capabilities.ts'
import type { Capability } from '../capability.ts'
import { openNamedWindow } from '../windows/named-windows.ts'
import { bridgeDispatcher } from './dispatcher.ts'

const caller = { windowId: 3, viewId: 0, page: 'index.html' }

it('tells the handler which page has called, and refuses methods without a handler, even "constructor"', () => {
  const asked: unknown[] = []
  const dispatch = bridgeDispatcher({
    'app.close'() {
      asked.push(this)
    },
  } as Partial<BridgeHandlers> as BridgeHandlers)
  dispatch(caller, 'app.close', [])
  expect(asked).toEqual([caller])
  expect(() => dispatch(caller, 'constructor', [])).toThrow('constructor')
})

it('refuses two handlers for the same method', () => {
  const one = (name: string) => ({ name, handlers: { 'app.close': () => {} } })
  expect(() => handlersOf([one('tabs'), one('windows')])).toThrow('"app.close" has two handlers')
})

it('opens a window by name with its data, and fails when no window has the name', async () => {
  const opened: unknown[] = []
  const windows = { notes: (data: unknown) => opened.push(data) } as Capability['windows']
  const open = (name: string) =>
    openNamedWindow({ capabilities: [{ name: 'notes', windows }] }, { name, data: 7 } as never)
  await open('notes')
  expect(opened).toEqual([7])
  await expect(open('toString')).rejects.toThrow('toString')
})
