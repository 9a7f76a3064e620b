import { later } from '../../../foundation/later.tsx'
import { defineDialog } from '../../../modals/dialog.ts'

const dialogs = () => import('./award-modals.tsx')

/**
 * The two dialogs below tell users that they have received extra storage space. These dialogs wait until no other
 * dialog is open.
 */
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
/** Shows how far the user has come in the promotion that rewards uploads. */
export const openAwardDetail = defineDialog(
  'award_detail',
  later(async () => (await import('./upload-award-detail.tsx')).UploadAwardDetail),
)
