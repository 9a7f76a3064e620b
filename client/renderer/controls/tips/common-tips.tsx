import { clsx } from 'clsx'
import { dispatch } from '../../store/index.ts'
import type { ETipsName } from '../../store/tips-model.ts'
import './common-tips.css'

interface CommonTipsProps {
  readonly text?: string
  /** Says where it stands. */
  readonly classNameWrap?: string
  /** The tip that closing it settles. */
  readonly flag?: ETipsName
  readonly showClose?: boolean
  readonly onClose?: () => void
}

/** A small bubble that points at something new. */
export function CommonTips({ text = '', classNameWrap, flag, showClose = true, onClose }: CommonTipsProps) {
  function close() {
    onClose?.()
    if (flag) dispatch.tips.close(flag)
  }
  return (
    <div className={clsx('common-tips-wrap', classNameWrap)}>
      <span className="tips-title">{text}</span>
      {showClose && <button type="button" className="tips-close" aria-label="关闭" onClick={close} />}
    </div>
  )
}
