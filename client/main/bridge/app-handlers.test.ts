import { expect, it } from 'vitest'
import { Emitter } from '#shared/emitter.ts'
import type { Main, MainEvents } from '../main.ts'
import { appHandlers } from './app-handlers.ts'

it('signing out does not close databases that the next user has opened meanwhile', async () => {
  const asked: string[] = []
  const windows = Promise.withResolvers<void>()
  const { 'app.logout': signOut } = appHandlers({
    applicationManager: { triggerLogout: async () => {} },
    windowManager: { closeAllChildWin: () => windows.promise },
    dbManager: { startOrStopDB: async () => void asked.push('close') },
    events: new Emitter<MainEvents>(),
  } as unknown as Main)
  const done = signOut()
  await new Promise(resolve => setTimeout(resolve))
  asked.push('open')
  windows.resolve()
  await done
  expect(asked).toEqual(['close', 'open'])
})
