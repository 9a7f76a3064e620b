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
  { why: 'asks at once about files that were dropped', requests: [from('drop')], after: 0, expected: 'drop' },
  {
    why: 'prefers a request for a folder to one for the top folder',
    requests: [from('a', '7'), from('b', '0')],
    after: 200,
    expected: 'a',
  },
  {
    why: 'prefers the last of two requests for folders',
    requests: [from('a', '7'), from('b', '8')],
    after: 200,
    expected: 'b',
  },
  {
    why: 'asks nothing if there are no files',
    requests: [{ ...from('a'), filePaths: [] }],
    after: 200,
    expected: null,
  },
])('$why', ({ requests, after, expected }) => {
  requests.forEach(openUploadModal)
  vi.advanceTimersByTime(after)
  expect(shown()).toBe(expected)
})

it('requests of other windows wait until the dialog has closed', () => {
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
