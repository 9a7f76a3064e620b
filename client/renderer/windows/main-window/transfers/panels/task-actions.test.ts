import { expect, it, vi } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import { appQuenta, type QuentaFields } from '#shared/tracking/index.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { shell } from '#shell/page'
import { store } from '../../../../store/index.ts'
import { createActions } from './use-task-actions.ts'

vi.mock(import('./bulk-task-actions.tsx'), async original => ({
  ...(await original()),
  // Simulate that the last file of the open folder finishes while the user is asked to confirm. The client then leaves
  // the folder.
  async askAndRemove(remove) {
    store.dispatch.uploadTask.setDetailTask(undefined)
    await remove()
  },
}))

it('removes only the transfers that were shown when the user was asked to confirm', () => {
  const call = vi.spyOn(shell, 'call').mockResolvedValue(undefined as never)
  store.dispatch.uploadTask.setDetailTask({ id: 'photos', name: '照片', total: 1, from: 0, tasks: [] })
  createActions('upload').removeAll()
  const wish = { kind: 'upload', from: 'running', folder: 'photos' }
  expect(call).toHaveBeenCalledWith('transfer.call', 'remove', wish)
})

it('reports the file type only for downloads from web addresses', async () => {
  const files = { running: ['a.txt'], complete: ['film.mkv'] }
  vi.spyOn(shell, 'call').mockImplementation((async (_method, _command, { tab }: { tab: 'running' }) => ({
    tasks: files[tab]?.map(name => ({ name })),
  })) as typeof shell.call)
  const click = vi.spyOn(appQuenta, 'click').mockReturnValue(undefined)
  const { onPause } = createActions('download')
  const reported = async (
    taskType: ETaskType,
    name: string,
    nodeType: ETaskNodeType = ETaskNodeType.FILE,
  ) => {
    click.mockClear()
    onPause({ id: 't', name, nodeType, status: ETaskStatus.RUNNING, taskType } as TaskRecord)
    await vi.waitFor(() => expect(click).toHaveBeenCalledOnce())
    const { download_task_type, resource_title, resource_type } = click.mock.lastCall![1] as QuentaFields
    return [download_task_type, resource_title, resource_type]
  }
  const { DOWNLOAD, SPEEDUP_DOWNLOAD } = ETaskType
  expect(await reported(DOWNLOAD, 'film.mkv')).toEqual(['from_clouddrive', undefined, undefined])
  expect(await reported(SPEEDUP_DOWNLOAD, 'film.mkv')).toEqual(['from_web', 'film.mkv', 'video'])
  expect(await reported(SPEEDUP_DOWNLOAD, 'films', ETaskNodeType.DIR)).toEqual([
    'from_web',
    'films',
    'folder_video',
  ])
})
