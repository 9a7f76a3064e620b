import { later } from '../../../foundation/later.tsx'
import { defineDialog } from '../../../modals/dialog.ts'

const dialogs = () => import('./award-modals.tsx')

/** Space that he has been given: they open by their names, when no other dialog is open. */
defineDialog(
  'award_login',
  later(async () => (await dialogs()).LoginAwardModal),
)
defineDialog(
  'award_receive',
  later(async () => (await dialogs()).SpaceRewardModal),
)
export const openRightReceive = defineDialog(
  'right_receive',
  later(async () => (await dialogs()).RightReceiveModal),
)
/** How far he is in the upload activity. */
export const openAwardDetail = defineDialog(
  'award_detail',
  later(async () => (await import('./upload-award-detail.tsx')).UploadAwardDetail),
)
