import { expect, it, vi } from 'vitest'
import { shell } from '#shell/page'
import { store } from '../../../../store/index.ts'
import { createActions } from './use-task-actions.ts'

vi.mock(import('./bulk-task-actions.tsx'), async original => ({
  ...(await original()),
  // The folder's last file is done while the user reads the question.
  async askAndRemove(remove) {
    store.dispatch.uploadTask.setDetailTask(undefined)
    await remove()
  },
}))

it('removes what was on screen at the question, and no other transfers', () => {
  const call = vi.spyOn(shell, 'call').mockResolvedValue(undefined as never)
  store.dispatch.uploadTask.setDetailTask({ id: 'photos', name: '照片', total: 1, from: 0, tasks: [] })
  createActions('upload').removeAll()
  const wish = { kind: 'upload', from: 'running', folder: 'photos' }
  expect(call).toHaveBeenCalledWith('transfer.call', 'remove', wish)
})
