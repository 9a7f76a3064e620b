import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import type { DriveFile } from '../../../api/drive-file.ts'
import { dispatch, store } from '../../../store/index.ts'
import { createNewFolder, nameInPlace } from './file-actions.ts'

let meanwhile: () => void

beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  meanwhile = () => {}
  const request = async ({ url }: { url: string }) => {
    const { pathname } = new URL(url)
    const isNew = pathname.endsWith('/file')
    if (isNew) meanwhile()
    if (pathname.endsWith('/rename')) throw new Error('refused')
    const data = isNew ? { fid: 'new' } : { list: [{ fid: 'old', file_name: 'a.txt' }] }
    return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify({ code: 0, data })) }
  }
  configureRequests({ platform: 'linux', http: { request } })
  dispatch.file.showList({ listType: 'all', sort: [] })
  await dispatch.file.loadTableFiles({ listType: 'all', fid: '0' })
})
afterEach(() => vi.restoreAllMocks())

it.each([
  { does: 'does nothing else', edits: '', edited: 'new' },
  { does: 'renames another file', edits: 'old', edited: 'old' },
])(
  'edits the name of the $edited entry if the user $does while a new folder is created',
  async ({ edits, edited }) => {
    meanwhile = () => dispatch.file.changeListFile({ editingRowKey: edits })
    await createNewFolder()
    expect(store.getState().file.all.editingRowKey).toBe(edited)
  },
)

it('creates no new folder until a file that is being renamed has a valid name', async () => {
  const made = vi.fn()
  meanwhile = made
  nameInPlace({ fid: 'old' } as DriveFile, 'b.txt', () =>
    dispatch.file.changeListFile({ editingRowKey: 'old' }),
  )
  await createNewFolder()
  expect(made).not.toHaveBeenCalled()
  expect(store.getState().file.all).toMatchObject({ editingRowKey: 'old', isAwaitCreateFolder: true })
})
