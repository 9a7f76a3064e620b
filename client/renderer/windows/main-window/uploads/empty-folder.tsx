import { appQuenta } from '#shared/tracking/index.ts'
import { DropEmpty } from '../../../controls/drop/drop-empty.tsx'
import { takeDropped } from '../../../controls/drop/dropped-files.ts'
import { getHashPath } from '../../../store/lists/list-route.ts'
import { uploadPathsInto } from './drop-into-folder.ts'
import { uploadFile, uploadTargetOf } from './upload-actions.ts'

const SOURCE = 'empty_page'

/** The user picks what goes where nothing is yet. */
export function uploadFromEmptyPage(): void {
  appQuenta.click('upload_file', { c: 'function', d: 'upload', source: SOURCE })
  uploadFile(SOURCE)
}

/** Where nothing is yet. What is dropped here goes into the folder on screen, elsewhere to the top of the drive. */
export function EmptyFolder() {
  return (
    <DropEmpty
      onDropFiles={files => {
        const { pFid, isDefault } = uploadTargetOf(getHashPath())
        void takeDropped(files, paths => uploadPathsInto(isDefault ? '0' : pFid, paths))
      }}
      onUpload={uploadFromEmptyPage}
    />
  )
}
