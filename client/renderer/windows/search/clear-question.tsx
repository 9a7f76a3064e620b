import './clear-question.css'

interface ClearQuestionProps {
  readonly text: string
  readonly okText: string
  readonly onAnswer: (isAgreed: boolean) => void
}

/** Asks beside the list before all of it is forgotten. */
export function ClearQuestion({ text, okText, onAnswer }: ClearQuestionProps) {
  return (
    <div className="clear-popconfirm" role="alertdialog" aria-label="确认清空">
      <p>{text}</p>
      <button type="button" onClick={() => onAnswer(false)}>
        取消
      </button>
      {/* biome-ignore lint/a11y/noAutofocus: who has asked to clear can do it by Enter. */}
      <button type="button" className="clear-popconfirm__ok" autoFocus onClick={() => onAnswer(true)}>
        {okText}
      </button>
    </div>
  )
}
