import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { sleep } from '#shared/sleep.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { dispatch, store } from '../store.ts'

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('if several saves fail together, offers more space only once; if a later save fails, offers it again', async () => {
  vi.spyOn(bridge, 'invoke').mockResolvedValue('' as never)
  const offers = vi.spyOn(bridge.biz, 'evokeMainWin').mockReturnValue()
  const request = async () => {
    await sleep(3000)
    const body = new TextEncoder().encode(JSON.stringify({ code: 32003 }))
    return { status: 400, headers: {}, body }
  }
  configureRequests({ platform: 'linux', http: { request } })
  const links = Array.from({ length: 12 }, (_, index) => `magnet:?xt=urn:btih:${index}`)
  const finds = links.map(link => ({ link, name: link, kind: 'torrent' as const, page: '' }))
  await dispatch.finds.show({ tab: 1, finds })
  const save = async (some: readonly string[]) => {
    const saves = some.map(link => dispatch.finds.save({ tab: 1, link, entry: 'list' }))
    await vi.advanceTimersByTimeAsync(30_000)
    await Promise.all(saves)
  }
  await save(links)
  expect(store.getState().finds[1]!.list.every(({ state }) => state === 'failed')).toBe(true)
  const reason = '云收藏失败，网盘空间已满'
  expect(offers).toHaveBeenCalledExactlyOnceWith({ name: 'openCapacity', entry: 'space_drivesave', reason })
  await save(links.slice(0, 1))
  expect(offers).toHaveBeenCalledTimes(2)
})
