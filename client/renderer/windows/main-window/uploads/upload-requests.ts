import type { UploadRequest } from '#shared/window-commands.ts'
import { defineDialog } from '../../../modals/dialog.ts'
import { store } from '../../../store/index.ts'
import { UploadModal } from './upload-modal.tsx'

const UPLOAD_MODAL = 'upload'
const openUpload = defineDialog(UPLOAD_MODAL, UploadModal)

/** One drop or paste can be reported by several places within this time. */
const GATHER_MS = 200

let gathered: UploadRequest | undefined
let isGathering = false
/** From the desktop and other windows, where nobody would see that they were lost. */
const waiting: UploadRequest[] = []

const isOpen = () =>
  store.getState().modal.modals.some(({ name, visible }) => name === UPLOAD_MODAL && visible)

const open = (uploadData: UploadRequest) => openUpload({ uploadData })

/** What the user drops or pastes in this window. */
export function openUploadModal(request: UploadRequest): void {
  if (!request.filePaths?.length || isOpen()) return
  if (request.isDefault && !isGathering) {
    open(request)
    return
  }
  // The report that knows a folder tells most.
  if (!gathered || request.pFid !== '0') gathered = request
  if (isGathering) return
  isGathering = true
  setTimeout(() => {
    const request = gathered
    gathered = undefined
    isGathering = false
    if (request) open(request)
  }, GATHER_MS)
}

/** What comes from outside this window. While the dialog is open, it waits for its turn. */
export function queueUploadModal(request: UploadRequest): void {
  if (!request.filePaths?.length) return
  waiting.push(request)
  openNext()
}

function openNext(): void {
  if (isGathering || isOpen()) return
  const next = waiting.shift()
  if (next) open(next)
}

store.subscribe(({ modal }, before) => {
  if (waiting.length > 0 && modal !== before.modal) openNext()
})
