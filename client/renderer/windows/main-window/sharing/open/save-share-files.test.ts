import { afterEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { ALL } from '../../../../controls/choice.ts'
import { dispatch, joinModels, store } from '../../../../store/index.ts'
import { shareModel } from '../share-model.ts'
import { saveShareFiles } from './save-share-files.ts'

afterEach(() => vi.restoreAllMocks())

it('refreshes the open folder if the user closes the share while its files are being saved', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  let drive: object[] = []
  const serve = (path: string): object => {
    if (path.endsWith('/token')) return { data: { stoken: 's' } }
    if (path.endsWith('/sort')) return { data: { list: drive }, metadata: { _total: drive.length } }
    drive = [{ fid: 'saved' }]
    return { data: { finish: true } }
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
  dispatch.file.showList({ listType: 'all', sort: [] })
  await dispatch.file.loadTableFiles({ listType: 'all', fid: 'open' })
  await saveShareFiles('open', {})
  await vi.waitFor(() => expect(store.getState().file.all.list).toMatchObject([{ fid: 'saved' }]))
})
