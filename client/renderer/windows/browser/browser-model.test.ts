import { expect, it, vi } from 'vitest'
import { shell, type WebView, type WebViewEvents } from '#shell/page'
import { bridge } from '../../foundation/bridge.ts'
import { bindToast } from '../../foundation/toast.ts'
import { siteTabs } from './browser-model.ts'
import { dispatch, store } from './store.ts'

it('loads nothing for a site once all tabs are open, and says so to a user who has clicked', async () => {
  vi.spyOn(bridge, 'invoke').mockResolvedValue('' as never)
  const said = vi.fn()
  bindToast({ success: said, error: said })
  const loaded: string[] = []
  let tell: (name: keyof WebViewEvents, event: object) => void = () => {}
  vi.spyOn(shell, 'createWebView').mockImplementation(() => {
    const listeners = new Map<string, (event: any) => void>()
    tell = (name, event) => listeners.get(name)?.(event)
    const view = {
      url: '',
      load: async (url: string) => void loaded.push(url),
      answers: async () => true,
      on: (name: string, listener: (event: any) => void) => void listeners.set(name, listener),
    }
    return view as unknown as WebView
  })
  for (let tab = 0; tab < 20; tab++) dispatch.browser.open({ url: `https://a.example/${tab}` })
  const discard = vi.fn()
  const open = () => tell('newwindow', { url: 'https://bank.example/', hold: () => ({ discard }) })
  open()
  await vi.waitFor(() => expect(discard).toHaveBeenCalledTimes(1))
  expect(said).not.toHaveBeenCalled()
  tell('message', { data: { kind: 'gesture' } })
  open()
  await vi.waitFor(() => expect(discard).toHaveBeenCalledTimes(2))
  expect(said).toHaveBeenCalledExactlyOnceWith('最多打开20个标签页，请先关闭一些')
  expect([loaded, store.getState().browser.tabs.length, siteTabs.size]).toEqual([[], 20, 20])
})
