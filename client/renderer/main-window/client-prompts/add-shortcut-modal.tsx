import { useEffect } from 'react'
import { appQuenta } from '#shared/tracking/index.ts'
import { bridge } from '../../foundation/bridge.ts'
import { toast } from '../../foundation/toast.ts'
import type { DialogProps } from '../../modals/dialog.ts'
import { CommonButton, CommonModal } from '../../modals/frames.tsx'

const SPOT = { c: 'function', d: 'sepup' }

export function AddShortcutModal({ visible, close }: DialogProps) {
  useEffect(() => {
    if (visible) appQuenta.exposure('desktop_shortcut_show', SPOT)
  }, [visible])

  async function create() {
    appQuenta.click('desktop_shortcut_click', SPOT)
    try {
      await bridge.invoke('sys.setShortcut')
    } catch (error) {
      console.error('[shortcut]', error)
      toast.error('创建失败，请稍后重试')
    }
    close()
  }

  return (
    <CommonModal
      visible={visible}
      title="提示"
      width={550}
      wrapClassName="confirm-default-modal"
      onCancel={close}
      footer={
        <div className="confirm-box">
          <CommonButton className="confirm-default-cancel" onClick={close}>
            取消
          </CommonButton>
          <CommonButton type="primary" className="confirm-default-ok" onClick={create}>
            立即创建
          </CommonButton>
        </div>
      }
    >
      <div className="confirm-box-content">您还没创建桌面快捷方式，是否要创建？</div>
    </CommonModal>
  )
}
