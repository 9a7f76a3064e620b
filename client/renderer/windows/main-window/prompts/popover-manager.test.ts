import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { modalBus } from '../../../foundation/modal-bus.ts'
import { stubLocalStorage } from '../../../foundation/test-storage.ts'
import { dispatch } from '../../../store/index.ts'

const START = new Date(2026, 0, 31, 12).getTime()
let opened: string[]
let manager: import('./popover-manager.ts').PopoverManager

const ask = (name: string, modalProps?: object) => modalBus.emit('open', { name, modalProps })
const close = (name: string) => modalBus.emit('close', { name })
const register = (name: string, isNewPeople: boolean) =>
  modalBus.emit('popverRegister', { name, key: name, isNewPeople, maxFrequency: 1 })
const wait = () => vi.advanceTimersByTimeAsync(3600)

async function start(): Promise<void> {
  manager?.destroy()
  manager = new (await import('./popover-manager.ts')).PopoverManager()
  manager.init()
}

beforeEach(async () => {
  vi.useFakeTimers({ now: START })
  stubLocalStorage()
  opened = []
  vi.spyOn(dispatch.modal, 'pushModal').mockImplementation(async ({ name }) => void opened.push(name))
  vi.spyOn(dispatch.popover, 'openPop').mockImplementation(async ({ name }) => void opened.push(name))
  await start()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('opens the waiting prompts in the order of their priority, and each only once', async () => {
  for (const name of ['since_launch', 'add_shortcut', 'activity', 'version_update', 'activity', 'unknown'])
    ask(name)
  await wait()
  expect(opened).toEqual(['version_update', 'activity', 'add_shortcut', 'since_launch'])
  ask('share_list')
  await wait()
  expect(opened.slice(4)).toEqual(['share_list'])
})

it('guides for new users wait for the update prompt, and other prompts wait for the guides', async () => {
  register('uploadGuide', true)
  for (const name of ['newpeoplleend', 'version_update', 'add_shortcut']) ask(name)
  await wait()
  expect(opened).toEqual(['version_update'])
  close('version_update')
  await wait()
  expect(opened.slice(1)).toEqual(['uploadGuide'])
  ask('share_list')
  await wait()
  expect(opened.slice(2)).toEqual([])
  close('newpeoplleend')
  await wait()
  expect(opened.slice(2)).toEqual(['share_list', 'add_shortcut'])
})

it('if there are no guides for new users, opens the other prompts without waiting', async () => {
  for (const name of ['newpeoplleend', 'version_update', 'share_list']) ask(name)
  await wait()
  expect(opened).toEqual(['version_update', 'share_list'])
})

it('leaves out a dialog that the user has already opened', async () => {
  dispatch.modal.registerModal({ name: 'share_list', Modal: () => null })
  ask('share_list')
  await dispatch.modal.openFirst({ name: 'share_list' })
  await wait()
  expect(opened).toEqual([])
  dispatch.modal.close({ name: 'share_list' })
})

it('shows a prompt at most three times a day, and starts counting again on another date', async () => {
  const showOnce = async () => {
    ask('add_shortcut')
    await wait()
    close('add_shortcut')
  }
  for (let times = 0; times < 5; times++) await showOnce()
  expect(opened).toHaveLength(3)
  vi.setSystemTime(new Date(2026, 2, 31, 12))
  await start()
  await showOnce()
  expect(opened).toHaveLength(4)
})
