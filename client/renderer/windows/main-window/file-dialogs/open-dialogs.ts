import { defineDialog } from '../../../modals/dialog.ts'
import { MoveToModal } from './move-to-modal.tsx'
import { VersionHistoryModal } from './version-history-modal.tsx'

/** The user picks a folder for the files. */
export const openMoveTo = defineDialog('move_to', MoveToModal)
export const openVersionHistory = defineDialog('version_history', VersionHistoryModal)
