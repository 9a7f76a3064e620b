import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { dispatch, store } from '../../../store/index.ts'
import { createNewFolder } from './file-actions.ts'

let meanwhile: () => void

beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  meanwhile = () => {}
  const request = async ({ url }: { url: string }) => {
    const isNew = new URL(url).pathname.endsWith('/file')
    if (isNew) meanwhile()
    const data = isNew ? { fid: 'new' } : { list: [{ fid: 'old', file_name: 'a.txt' }] }
    return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify({ code: 0, data })) }
  }
  configureRequests({ platform: 'linux', http: { request } })
  dispatch.file.showList({ listType: 'all', sort: [] })
  await dispatch.file.loadTableFiles({ listType: 'all', fid: '0' })
})
afterEach(() => vi.restoreAllMocks())

it.each([
  { does: 'waits', edits: '', edited: 'new' },
  { does: 'gives another file its name', edits: 'old', edited: 'old' },
])('a new folder asks for its name; the user $does meanwhile', async ({ edits, edited }) => {
  meanwhile = () => dispatch.file.changeListFile({ editingRowKey: edits })
  await createNewFolder()
  expect(store.getState().file.all.editingRowKey).toBe(edited)
})
