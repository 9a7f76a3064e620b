import { clsx } from 'clsx'
import './common-tips.css'

interface CommonTipsProps {
  readonly text?: string
  /** A CSS class that sets the position of the tip. */
  readonly classNameWrap?: string
  readonly showClose?: boolean
  readonly onClose?: () => void
}

/** A small bubble that points at something new. */
export function CommonTips({ text = '', classNameWrap, showClose = true, onClose }: CommonTipsProps) {
  return (
    <div className={clsx('common-tips-wrap', classNameWrap)}>
      <span className="tips-title">{text}</span>
      {showClose && <button type="button" className="tips-close" aria-label="关闭" onClick={onClose} />}
    </div>
  )
}
