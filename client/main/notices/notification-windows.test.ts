import { expect, it } from 'vitest'
import { NotificationType } from '#shared/enumeration.ts'
import type { WindowManager } from '../windows/window-manager.ts'
import { type NotificationRequest, NotificationWindows } from './notification-windows.ts'

/** One window at a time, as for every page; `close` is what the user or a sign-out does to it. */
function windowsFor(shown: NotificationType[]) {
  let closed: (() => void) | undefined
  const win = {
    isDestroyed: () => false,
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
    const tell = closed
    closed = undefined
    tell?.()
  }
  return { notices: new NotificationWindows({ createSubWindow } as unknown as WindowManager), close }
}

const request = (type: NotificationType): NotificationRequest => ({
  name: 'notification',
  windowOptions: { initData: { type } },
})

it.each([
  { why: 'come when the notice before them has closed', signsOut: false },
  { why: 'are not shown to whoever comes after their user', signsOut: true },
])('received files $why', async ({ signsOut }) => {
  const shown: NotificationType[] = []
  const { notices, close } = windowsFor(shown)
  await notices.open(request(NotificationType.downloadFinish))
  await notices.open(request(NotificationType.receivingFile))
  if (signsOut) notices.forgetWaiting()
  close()
  expect(shown).toEqual(['downloadFinish', ...(signsOut ? [] : ['receivingFile'])])
})
