import { dispatch } from '../../store/index.ts'
import { MoveToModal, type MoveToRequest } from './move-to-modal.tsx'
import { VersionHistoryModal, type VersionHistoryRequest } from './version-history-modal.tsx'

const MOVE_TO = 'move_to'
const VERSION_HISTORY = 'version_history'

dispatch.modal.registerModal({ name: MOVE_TO, Modal: MoveToModal })
dispatch.modal.registerModal({ name: VERSION_HISTORY, Modal: VersionHistoryModal })

/** The user picks a folder for the files. */
export function openMoveTo(request: MoveToRequest): void {
  void dispatch.modal.openModalImmediately({ name: MOVE_TO, modalProps: request })
}

export function openVersionHistory(request: VersionHistoryRequest): void {
  void dispatch.modal.openModalImmediately({ name: VERSION_HISTORY, modalProps: request })
}
