import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { ALL } from '../../../controls/choice.ts'
import { payEvent } from '../../../controls/members/open-pay-panel.ts'
import { dispatch, joinModels, store } from '../../../store/index.ts'
import { SHARE_LIST, shareModel } from '../share-model.ts'
import { saveShareFiles } from './save-share-files.ts'

let drive: object[]
let save: () => object

beforeEach(() => {
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  drive = []
  const serve = (path: string): object => {
    if (path.endsWith('/token')) return { data: { stoken: 's' } }
    if (path.endsWith('/sort')) return { data: { list: drive }, metadata: { _total: drive.length } }
    return save()
  }
  const request = async ({ url }: { url: string }) => ({
    status: 200,
    headers: {},
    body: new TextEncoder().encode(JSON.stringify({ code: 0, ...serve(new URL(url).pathname) })),
  })
  configureRequests({ platform: 'linux', http: { request } })
  joinModels({ share: shareModel })
  const file = { fid: 'f', share_fid_token: 't' }
  dispatch.share.update({
    pwdid: 'p',
    breadPaths: [{ fid: '0', text: '' }],
    pages: new Map([[1, [file]]]),
    choice: ALL,
    detailInfo: {
      share: { pwd_id: 'p', status: 1 } as never,
      list: [file],
      metadata: { _total: 1, _size: 50 },
    },
  })
})
afterEach(() => vi.restoreAllMocks())

it('files that are saved when the user is back in his drive show in the open folder', async () => {
  save = () => {
    drive = [{ fid: 'saved' }]
    return { data: { finish: true } }
  }
  dispatch.file.showList({ listType: 'all', sort: [] })
  await dispatch.file.loadTableFiles({ listType: 'all', fid: 'open' })
  await saveShareFiles('open', {})
  await vi.waitFor(() => expect(store.getState().file.all.list).toMatchObject([{ fid: 'saved' }]))
})

it('whoever has to make room first finds the dialog as it was', async () => {
  dispatch.modal.registerModal({ name: SHARE_LIST, Modal: () => null })
  await dispatch.modal.openModalImmediately({ name: SHARE_LIST })
  const offer = vi.fn()
  payEvent.listen('showPanel', offer)
  save = () => ({ code: 32003 })
  await saveShareFiles('open', {})
  expect(offer).toHaveBeenCalledOnce()
  expect(store.getState().modal.modals.find(({ name }) => name === SHARE_LIST)?.visible).toBe(true)
})
