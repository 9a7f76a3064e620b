import { expect, it } from 'vitest'
import { uploadTargetOf } from './upload-actions.ts'

it.each([
  { path: '/list/all/7-a/8-b', pFid: '8', isDefault: false },
  { path: '/list/recent/staticdir/7-a', pFid: '7', isDefault: false },
  { path: '/list/recent/video/r-1001-UPLOAD_FILE-1700000000000-5', pFid: '0', isDefault: true },
  { path: '/list/recent/series/9', pFid: '0', isDefault: true },
  { path: '/list/video', pFid: '0', isDefault: true },
])('files chosen at $path are uploaded to the folder $pFid', ({ path, ...target }) => {
  expect(uploadTargetOf(path)).toEqual(target)
})
