import { type CSSProperties, type ReactNode, useState } from 'react'
import { dispatch, store } from '../store/index.ts'
import './confirm-modals.css'
import { CommonButton, CommonModal } from './frames.tsx'

/** What the registry gives each dialog, beside the properties of its last opening. */
export interface RegisteredModalProps {
  readonly visible: boolean
  readonly modalId: string
  readonly close: () => void
}

interface ConfirmExitModalProps extends RegisteredModalProps {
  /** For whoever must not simply go on as before. */
  readonly cancel?: () => void
}

export function ConfirmExitModal({ visible, modalId, close, cancel }: ConfirmExitModalProps) {
  const [leaving, setLeaving] = useState(false)

  function onCancel() {
    cancel?.()
    close()
  }

  async function onOk() {
    setLeaving(true)
    await dispatch.user.logout('manual')
    setLeaving(false)
    // The service refused, and the user is still here: with what he has to settle first.
    if (store.getState().user.uid) cancel?.()
    close()
  }

  return (
    <CommonModal
      visible={visible}
      modalId={modalId}
      title="提示"
      width={520}
      wrapClassName="confirm-exit-modal"
      onCancel={onCancel}
      footer={
        <div className="confirm-box">
          <CommonButton className="confirm-exit-cancel" onClick={onCancel}>
            取消
          </CommonButton>
          <CommonButton type="primary" className="confirm-exit-ok" disabled={leaving} onClick={onOk}>
            确定
          </CommonButton>
        </div>
      }
    >
      <div className="confirm-exit-box">真的要退出登录？</div>
    </CommonModal>
  )
}

interface ConfirmModalProps extends RegisteredModalProps {
  readonly title?: ReactNode
  readonly content?: ReactNode
  /** A second line below a text. */
  readonly desc?: ReactNode
  readonly confirmText?: string
  readonly confirmBtnStyle?: CSSProperties
  readonly handleConfirm?: () => void
  readonly handleCancel?: () => void
}

export function ConfirmModal({
  visible,
  modalId,
  close,
  title,
  content,
  desc,
  confirmText = '确认',
  confirmBtnStyle,
  handleConfirm,
  handleCancel,
}: ConfirmModalProps) {
  function onOk() {
    handleConfirm?.()
    close()
  }
  function onCancel() {
    handleCancel?.()
    close()
  }
  return (
    <CommonModal
      visible={visible}
      modalId={modalId}
      title={title}
      width={560}
      wrapClassName="confirm-default-modal"
      onCancel={onCancel}
      footer={
        <div className="confirm-box">
          <CommonButton className="confirm-default-cancel" onClick={onCancel}>
            取消
          </CommonButton>
          <CommonButton type="primary" className="confirm-default-ok" style={confirmBtnStyle} onClick={onOk}>
            {confirmText}
          </CommonButton>
        </div>
      }
    >
      {typeof content === 'string' ? (
        <div className="confirm-box-content">
          {content}
          <div className="confirm-desc">{desc}</div>
        </div>
      ) : (
        content
      )}
    </CommonModal>
  )
}
