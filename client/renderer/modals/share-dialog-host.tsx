import { type ReactNode, type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react'
import { type ConfirmRequest, uiActionBus } from '../store/buses.ts'
import { BaseConfirmModal } from './frames.tsx'

interface Question {
  readonly title: ReactNode
  readonly content: ReactNode
}

export interface ConfirmDialogHandle {
  /** Resolves when the user confirms, rejects without a value when he cancels. */
  getAnswer(question: Question): Promise<void>
}

/** Asks one question at a time; the next one takes the place of an open one, whose promise stays open. */
export function ConfirmDialog({ ref, onOk }: { ref: Ref<ConfirmDialogHandle>; onOk?: () => void }) {
  const [isOpen, setIsOpen] = useState(false)
  const [question, setQuestion] = useState<Question>({ title: '', content: '' })
  const answer = useRef<PromiseWithResolvers<void>>(undefined)

  useImperativeHandle(ref, () => ({
    getAnswer(asked) {
      setQuestion(asked)
      setIsOpen(true)
      answer.current = Promise.withResolvers()
      return answer.current.promise
    },
  }))

  return (
    <BaseConfirmModal
      {...question}
      visible={isOpen}
      onOk={() => {
        setIsOpen(false)
        answer.current?.resolve()
        onOk?.()
      }}
      onCancel={() => {
        setIsOpen(false)
        answer.current?.reject()
      }}
    />
  )
}

/** Serves the dialogs that modules ask for by `uiActionBus`. */
export function ShareDialogHost() {
  const dialog = useRef<ConfirmDialogHandle>(null)
  useEffect(() => {
    function onConfirm({ title, content = '', onOk, onCancel }: ConfirmRequest) {
      dialog.current?.getAnswer({ title: title as ReactNode, content: content as ReactNode }).then(
        () => onOk?.(),
        () => onCancel?.(),
      )
    }
    uiActionBus.on('openconfirm', onConfirm)
    return () => void uiActionBus.off('openconfirm', onConfirm)
  }, [])
  return <ConfirmDialog ref={dialog} />
}
