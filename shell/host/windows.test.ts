import { expect, it } from 'vitest'
import { WindowList } from './windows.ts'

it('opens a window on the screen with the window that was used last', async () => {
  const screens = [0, 1920].map(x => {
    const bounds = { x, y: 0, width: 1920, height: 1080 }
    return { bounds, workArea: bounds }
  })
  const openPage = async () => {
    throw Object.assign(new Error('the browser has ended'), { code: 'BROWSER_GONE' })
  }
  const parts = {
    desktop: null,
    visibleWindows: true,
    cookieHosts: [],
    browser: async () => ({ program: {}, screens: async () => screens, openPage }),
    resolve: async (url: string) => url,
    start: () => ({}),
    startAddress: () => '',
    log() {},
  }
  const windows = new WindowList(parts as unknown as ConstructorParameters<typeof WindowList>[0])
  const size = { width: 800, height: 600 }
  const first = await windows.open({ url: 'first.html', ...size })
  expect(first.bounds()).toEqual({ x: 560, y: 240, ...size })
  await first.setBounds({ x: 2000 })
  await first.show()
  const next = await windows.open({ url: 'next.html', ...size })
  expect(next.bounds()).toEqual({ x: 2480, y: 240, ...size })
})
