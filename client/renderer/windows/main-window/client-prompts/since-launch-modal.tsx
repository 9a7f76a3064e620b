import { useEffect } from 'react'
import { appQuenta } from '#shared/tracking/index.ts'
import { setStorage } from '../../../foundation/local-storage.ts'
import { ConfirmModal } from '../../../modals/confirm-modals.tsx'
import type { DialogProps } from '../../../modals/dialog.ts'
import { dispatch } from '../../../store/index.ts'
import './offer-modal.css'

export const SINCE_LAUNCH = 'since_launch'
const SPOT = { c: 'function', d: 'sepup' }

/**
 * Asks whether the client should start together with the system, since backups are up to date only while the client
 * runs.
 */
export function SinceLaunchModal(dialog: DialogProps) {
  const { visible } = dialog
  useEffect(() => {
    if (!visible) return
    setStorage(SINCE_LAUNCH, 1, true)
    appQuenta.exposure('automatic_open_show', SPOT)
  }, [visible])

  function answer(isWanted: boolean) {
    if (!isWanted) return
    appQuenta.click('automatic_open_click', SPOT)
    void dispatch.preference.setAutoLaunchEnable(true)
  }

  return (
    <ConfirmModal
      {...dialog}
      isUnasked
      title="设置"
      width={550}
      className="offer-modal since-launch-modal"
      content="为了帮助您文件及时备份，现为您打开开机自动启动客户端功能"
      cancelText="再想想"
      confirmText="现在打开"
      onAnswer={answer}
    />
  )
}
