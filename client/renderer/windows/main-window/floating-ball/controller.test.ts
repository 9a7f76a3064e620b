import { expect, it, vi } from 'vitest'
import type { UserState } from '../../../store/user/user-model.ts'
import { floatingWindowController } from './controller.ts'

const { state, invoke } = vi.hoisted(() => ({
  state: { file: { all: { firstFetched: true } }, user: {} },
  invoke: vi.fn((..._: unknown[]) => Promise.resolve()),
}))
vi.mock('#shell/page', () => ({ shell: { startRecord: { abilities: { placedWindows: true } } } }))
vi.mock('#shared/env-config.ts', () => ({ envConfig: { enableFloatWindow: true } }))
vi.mock('../../../foundation/bridge.ts', () => ({ bridge: { invoke } }))
vi.mock('../../../store/index.ts', () => ({ store: { getState: () => state, subscribe: () => () => {} } }))

it('shows the floating ball at once when it is switched on again, without waiting for a list of files', async () => {
  vi.stubGlobal('requestIdleCallback', setImmediate)
  const user = { uid: '1', memberInfo: { member_type: 'NORMAL' }, userInfo: {} } as unknown as UserState
  state.user = user
  floatingWindowController.open(user)
  const opened = ['sys.openFloatingWindow', { isSVip: false }]
  await vi.waitFor(() => expect(invoke).toHaveBeenLastCalledWith(...opened))
  floatingWindowController.updateEnable(false)
  state.file.all.firstFetched = false
  floatingWindowController.updateEnable(true)
  await new Promise(setImmediate)
  expect(invoke).toHaveBeenLastCalledWith(...opened)
})
