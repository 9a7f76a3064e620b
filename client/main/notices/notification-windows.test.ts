import { expect, it, vi } from 'vitest'
import { NotificationType } from '#shared/enumeration.ts'
import type { WindowManager } from '../windows/window-manager.ts'
import { type NotificationRequest, NotificationWindows } from './notification-windows.ts'

/** A window manager with one notice window at a time. `close` closes it, as the user or a sign-out would. */
function windowsFor(shown: NotificationType[]) {
  let ask = (_isAsking: boolean) => {}
  const dialogs = {
    onAsking: (listener: typeof ask) => {
      ask = listener
      return () => {}
    },
  }
  let closed: (() => void) | undefined
  const seen: boolean[] = []
  const win = {
    isDestroyed: () => false,
    send: () => {},
    setSeen: async (isSeen: boolean) => void seen.push(isSeen),
    once: (_event: string, listener: () => void) => {
      closed = listener
    },
  }
  const createSubWindow = async (_url: string, _query: unknown, _options: unknown, { initData }: any) => {
    const firstOpen = closed === undefined
    if (firstOpen) shown.push(initData.type)
    return { win, firstOpen }
  }
  const close = () => {
    const notify = closed
    closed = undefined
    notify?.()
  }
  const notices = new NotificationWindows({ createSubWindow } as unknown as WindowManager, dialogs)
  return { notices, close, seen, ask: (isAsking: boolean) => ask(isAsking) }
}

const request = (type: NotificationType): NotificationRequest => ({
  name: 'notification',
  windowOptions: { initData: { type } },
})

it.each([
  { why: 'the user is still signed in', signsOut: false },
  { why: 'the user has signed out', signsOut: true },
])('opens the next desktop notification only if the user is signed in ($why)', async ({ signsOut }) => {
  const shown: NotificationType[] = []
  const { notices, close } = windowsFor(shown)
  await notices.open(request(NotificationType.downloadFinish))
  await notices.open(request(NotificationType.receivingFile))
  if (signsOut) notices.forgetWaiting()
  close()
  expect(shown).toEqual(['downloadFinish', ...(signsOut ? [] : ['receivingFile'])])
})

it('hides notices while a dialog is open, so that they do not cover its buttons', async () => {
  const shown: NotificationType[] = []
  const { notices, close, seen, ask } = windowsFor(shown)
  await notices.open(request(NotificationType.downloadFinish))
  ask(true)
  await vi.waitFor(() => expect(seen).toEqual([false]))
  close()
  await notices.open(request(NotificationType.uploadFinish))
  expect(shown).toEqual(['downloadFinish'])
  ask(false)
  await vi.waitFor(() => expect(shown).toEqual(['downloadFinish', 'uploadFinish']))
  expect(seen).toEqual([false])
})
