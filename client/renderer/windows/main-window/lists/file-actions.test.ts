import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import type { DriveFile } from '../../../api/drive-file.ts'
import { toast } from '../../../foundation/toast.ts'
import { dispatch, store } from '../../../store/index.ts'
import { createNewFolder, nameInPlace } from './file-actions.ts'
import { ListControl } from './list-control.ts'
import type { ListDescription } from './list-description.ts'
import { operations } from './operations.ts'

let meanwhile: () => void
let refusesNames: boolean

beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  meanwhile = () => {}
  refusesNames = true
  const request = async ({ url }: { url: string }) => {
    const { pathname } = new URL(url)
    const isNew = pathname.endsWith('/file')
    if (isNew) meanwhile()
    if (pathname.endsWith('/rename') && refusesNames) throw new Error('refused')
    const data = isNew ? { fid: 'new' } : { list: [{ fid: 'old', file_name: 'a.txt' }] }
    return { status: 200, headers: {}, body: new TextEncoder().encode(JSON.stringify({ code: 0, data })) }
  }
  configureRequests({ platform: 'linux', http: { request } })
  dispatch.file.showList({ listType: 'all', sort: [] })
  await dispatch.file.loadTableFiles({ listType: 'all', fid: '0' })
})
afterEach(() => vi.restoreAllMocks())

it.each([
  { does: 'lets the user type its name', edits: '', edited: 'new' },
  { does: 'lets the user finish renaming another file', edits: 'old', edited: 'old' },
])('after creating a folder, $does', async ({ edits, edited }) => {
  meanwhile = () => dispatch.file.changeListFile({ editingRowKey: edits })
  await createNewFolder()
  expect(store.getState().file.all.editingRowKey).toBe(edited)
})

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

it('says "created" when a new folder gets its first name, and "renamed" when the name changes later', async () => {
  refusesNames = false
  const success = vi.spyOn(toast, 'success').mockImplementation(() => {})
  const list = new ListControl({ listType: 'all' } as ListDescription, '0', {}, operations)
  const folder = { fid: 'new' } as DriveFile
  const nameIt = async (name: string) => {
    nameInPlace(folder, name, () => {})
    list.endEditing()
    await vi.waitFor(() => expect(success).toHaveBeenCalledOnce())
    return success.mock.lastCall![0]
  }
  await createNewFolder()
  expect(await nameIt('a')).toBe('新建文件夹成功')

  success.mockClear()
  await createNewFolder()
  list.endEditing()
  await list.operate('edit', { files: [folder], source: 'menu' })
  expect(await nameIt('b')).toBe('重命名成功')
})
