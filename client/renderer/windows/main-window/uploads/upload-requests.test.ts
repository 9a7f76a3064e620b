import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { UploadRequest } from '#shared/window-commands.ts'
import { dispatch, store } from '../../../store/index.ts'
import { openUploadModal, queueUploadModal } from './upload-requests.ts'

const UPLOAD_MODAL = 'upload'
const from = (source: string, pFid?: string): UploadRequest => ({
  filePaths: [`/home/${source}`],
  isDefault: pFid === undefined,
  source,
  ...(pFid && { pFid }),
})
const shown = () => {
  const modal = store.getState().modal.modals.find(({ name }) => name === UPLOAD_MODAL)
  return modal?.visible ? modal.modalProps['uploadData'].source : null
}
const close = () => dispatch.modal.hide(UPLOAD_MODAL)

beforeEach(() => {
  vi.useFakeTimers()
  close()
})
afterEach(() => vi.useRealTimers())

it.each([
  { why: 'a drop alone, at once', requests: [from('drop')], after: 0, told: 'drop' },
  { why: 'a folder, not the top one', requests: [from('a', '7'), from('b', '0')], after: 200, told: 'a' },
  { why: 'the last folder', requests: [from('a', '7'), from('b', '8')], after: 200, told: 'b' },
  { why: 'nothing without files', requests: [{ ...from('a'), filePaths: [] }], after: 200, told: null },
])('of reports that come together one is asked: $why', ({ requests, after, told }) => {
  requests.forEach(openUploadModal)
  vi.advanceTimersByTime(after)
  expect(shown()).toBe(told)
})

it('what other windows want waits until the dialog has closed', () => {
  openUploadModal(from('drop'))
  queueUploadModal(from('first'))
  queueUploadModal(from('second'))
  openUploadModal(from('lost'))
  const seen = []
  for (let source = shown(); source; source = shown()) {
    seen.push(source)
    close()
  }
  expect(seen).toEqual(['drop', 'first', 'second'])
})
