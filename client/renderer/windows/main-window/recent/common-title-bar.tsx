import { clsx } from 'clsx'
import { type ReactNode, useRef } from 'react'
import { GlobalContextWrap } from '../blank-menu/global-context-wrap.tsx'
import './common-title-bar.css'

const REFRESH_PAUSE_MS = 1000

interface CommonTitleBarProps {
  readonly titleName: string
  /** Whether the content below this title is shown. The user can hide it. */
  readonly show: boolean
  readonly onToggleShow: () => void
  readonly onRefresh: () => void
  /** Shown to the left of the two buttons that hide and refresh the content below this title. */
  readonly titleContent?: ReactNode
}

/** The title above each block of the page of recent files. */
export function CommonTitleBar({
  titleName,
  show,
  onToggleShow,
  onRefresh,
  titleContent,
}: CommonTitleBarProps) {
  const refreshedAt = useRef(Number.NEGATIVE_INFINITY)

  function refresh(): void {
    const now = performance.now()
    if (now - refreshedAt.current < REFRESH_PAUSE_MS) return
    refreshedAt.current = now
    onRefresh()
  }

  return (
    <div className="common-title-bar">
      <GlobalContextWrap className="left-wrap">
        <h2 className="title-text">{titleName}</h2>
      </GlobalContextWrap>
      <GlobalContextWrap className="right-wrap">
        {titleContent}
        <button
          type="button"
          aria-label={`${show ? '隐藏' : '显示'}${titleName}`}
          className={clsx('common-icon', show ? 'icon-show' : 'icon-hide')}
          onClick={onToggleShow}
        />
        <button
          type="button"
          aria-label={`刷新${titleName}`}
          className="common-icon icon-refresh"
          onClick={refresh}
        />
      </GlobalContextWrap>
    </div>
  )
}

interface HiddenBlockTipProps {
  readonly desc: ReactNode
  readonly height: number
  readonly picture?: string
}

/**
 * The user can hide parts of the page of recent files, such as the folders at its top. This text is shown in place of a
 * hidden part.
 */
export function HiddenBlockTip({ desc, height, picture }: HiddenBlockTipProps) {
  return (
    <div className="folder-list-hide" style={{ height }}>
      {picture && <img className="folder-hide-img" src={picture} alt="" />}
      <div className="folder-hide-text">{desc}</div>
    </div>
  )
}
