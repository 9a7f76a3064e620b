import { useEffect } from 'react'
import { appQuenta } from '#shared/tracking/index.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { toast } from '../../../foundation/toast.ts'
import { ConfirmModal } from '../../../modals/confirm-modals.tsx'
import type { DialogProps } from '../../../modals/dialog.ts'
import './offer-modal.css'

const SPOT = { c: 'function', d: 'sepup' }

export function AddShortcutModal(dialog: DialogProps) {
  const { visible } = dialog
  useEffect(() => {
    if (visible) appQuenta.exposure('desktop_shortcut_show', SPOT)
  }, [visible])

  async function answer(isWanted: boolean) {
    if (!isWanted) return
    appQuenta.click('desktop_shortcut_click', SPOT)
    try {
      await bridge.invoke('sys.setShortcut')
    } catch (error) {
      console.error('[shortcut]', error)
      toast.error('创建失败，请稍后重试')
    }
  }

  return (
    <ConfirmModal
      {...dialog}
      isUnasked
      title="提示"
      width={550}
      className="offer-modal"
      content="您还没创建桌面快捷方式，是否要创建？"
      confirmText="立即创建"
      onAnswer={answer}
    />
  )
}
