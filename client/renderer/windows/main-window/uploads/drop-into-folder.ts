import type { DragEvent } from 'react'
import { takeDropped } from '../../../controls/drop/dropped-files.ts'
import { bizActions } from '../commands/biz-actions.ts'

export const uploadPathsInto = (pFid: string, filePaths: readonly string[]) =>
  bizActions.bizUploadDirect({ pFid, filePaths, source: 'upload_drag' })

/** What is dropped on a folder goes into it, and not into the one around. */
export function uploadInto(fid: string, event: DragEvent): void {
  event.preventDefault()
  event.stopPropagation()
  void takeDropped(event.dataTransfer.files, paths => uploadPathsInto(fid, paths))
}
