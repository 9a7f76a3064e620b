import { Suspense, useEffect, useState } from 'react'
import { dispatch, store, useSelector } from '../store/index.ts'
import type { ModalEntry } from '../store/modal-model.ts'

/** Draws every dialog of the window, the one opened last on top. */
export function ModalRegistry() {
  useEffect(() => dispatch.modal.toMount(), [])
  const { modals, mount } = useSelector(state => state.modal)
  return mount && modals.map(entry => <Dialog key={entry.name} {...entry} />)
}

/** A dialog of the window. Once it was opened, it stays in the page, so that it can fade out. */
function Dialog({ name, Modal, visible, modalProps }: ModalEntry) {
  const [isNeeded, setNeeded] = useState(false)
  if (visible && !isNeeded) setNeeded(true)
  if (!isNeeded) return null
  const close = () => {
    // Some dialogs wait for an answer of the service before they call `close`. If the user has opened the same dialog
    // for another purpose by then, leave it open.
    const isOpenStill = store
      .getState()
      .modal.modals.some(entry => entry.name === name && entry.modalProps === modalProps)
    if (isOpenStill) void dispatch.modal.closeModal({ name })
  }
  return (
    <Suspense>
      <Modal visible={visible} close={close} {...modalProps} />
    </Suspense>
  )
}
