import { type ComponentType, useEffect, useEffectEvent } from 'react'
import { dispatch, useSelector } from '../store/index.ts'
import { ConfirmExitModal, ConfirmModal } from './confirm-modals.tsx'
import { RealNameModal } from './real-name-modal.tsx'

/** Dialogs that more than one place opens, by the names that the modal model knows them by. */
export const MODAL_NAMES = {
  CONFIRM_EXIT: 'confirm_exit',
  REAL_NAME: 'real_name',
  CONFIRM_MODAL: 'confirm_modal',
} as const

interface RegisteredModal {
  readonly name: string
  readonly Modal: ComponentType<any>
}

const registeredModals: readonly RegisteredModal[] = [
  { name: MODAL_NAMES.CONFIRM_EXIT, Modal: ConfirmExitModal },
  { name: MODAL_NAMES.REAL_NAME, Modal: RealNameModal },
  { name: MODAL_NAMES.CONFIRM_MODAL, Modal: ConfirmModal },
]

export function useRegisterModals(list: readonly RegisteredModal[]): void {
  const register = useEffectEvent(() => {
    for (const entry of list) dispatch.modal.registerModal(entry)
    dispatch.modal.toMount()
  })
  useEffect(() => register(), [])
}

/** Draws every registered dialog, the one opened last on top. Hidden ones stay, so that they can fade out. */
export function ModalRegistry() {
  useRegisterModals(registeredModals)
  const { modals, mount } = useSelector(state => state.modal)
  if (!mount) return null
  return modals.map(({ name, Modal, visible, modalProps }) => (
    <Modal
      key={name}
      visible={visible}
      modalId={name}
      close={() => dispatch.modal.closeModal({ name })}
      {...modalProps}
    />
  ))
}
