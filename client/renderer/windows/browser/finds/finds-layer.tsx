import { clsx } from 'clsx'
import { useEffect, useRef, useState } from 'react'
import { dispatch, store, useSelector } from '../store.ts'
import { FindsDialogs } from './finds-dialogs.tsx'
import './finds-layer.css'
import { areTipsOff, type PageFinds, turnTipsOff } from './finds-model.ts'
import ballPicture from './pictures/ball.svg'
import { reportFinds, reportKind } from './reports.ts'

const FIRST_TIPS_MS = 1000
const LEAVE_MS = 500
const FULL_SCREEN_MS = 7000
const GROW_MS = 300
const ENTRY = 'drivesave_sniffer_tips'
const TIPS = { c: 'sniffer', d: 'tips' }

/** Lies over the site: a ball with the number of files that were found, and the dialogs for saving them. */
export function FindsLayer({ tab, isFullScreen }: { readonly tab: number; readonly isFullScreen: boolean }) {
  const finds = useSelector(state => state.finds[tab])
  return finds?.isReady && <Layer {...{ tab, finds, isFullScreen }} />
}

function Layer({ tab, finds, isFullScreen }: BallProps & { readonly isFullScreen: boolean }) {
  const layer = useRef<HTMLDivElement>(null)
  const [isAway, setAway] = useState(false)

  // A full-screen site covers everything except popovers that open later. So make this element a popover now.
  useEffect(() => {
    const element = layer.current
    if (!isFullScreen || !element) return
    element.popover = 'manual'
    element.showPopover()
    // Hide the hint about found files if it has opened by itself, since it would cover the buttons of the video player.
    if (store.getState().finds[tab]?.tips === 'auto_detected') dispatch.finds.update({ tab, tips: undefined })
    const timer = setTimeout(setAway, FULL_SCREEN_MS, true)
    return () => {
      clearTimeout(timer)
      setAway(false)
      element.popover = null
    }
  }, [tab, isFullScreen])

  return (
    <div className="finds-layer" ref={layer}>
      {!isAway && <Ball tab={tab} finds={finds} />}
      <FindsDialogs tab={tab} finds={finds} />
    </div>
  )
}

interface BallProps {
  readonly tab: number
  readonly finds: PageFinds
}

function Ball({ tab, finds }: BallProps) {
  const { list, tips } = finds
  const [isGrown, setGrown] = useState(false)
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined)

  useEffect(() => {
    reportFinds(store.getState(), tab, 'exposure', 'sniffer_ball_show', { c: 'sniffer', d: 'ball' })
    if (areTipsOff()) return
    const timer = setTimeout(() => {
      // The layer may already show that the page's video player is stalling. Keep this hint, since it is more important
      // than the one about found files.
      if (store.getState().finds[tab]?.tips === 'auto_loading') return
      dispatch.finds.update({ tab, tips: 'auto_detected' })
    }, FIRST_TIPS_MS)
    return () => clearTimeout(timer)
  }, [tab])

  function open() {
    const [first] = list
    const source = tips === 'auto_loading' ? 'sniffer_kadun' : ''
    if (list.length > 1 || !first) return dispatch.finds.openDialog({ tab, name: 'list', entry: ENTRY })
    dispatch.finds.openDialog({ tab, name: 'fluent', link: first.link, entry: ENTRY })
    if (first.state === 'new') void dispatch.finds.save({ tab, link: first.link, source, entry: ENTRY })
  }

  function enter() {
    clearTimeout(leaving.current)
    reportFinds(store.getState(), tab, 'click', 'sniffer_ball_hover', { c: 'sniffer', d: 'ball' })
    if (!tips) dispatch.finds.update({ tab, tips: 'hover' })
  }
  function leave() {
    if (tips === 'hover') leaving.current = setTimeout(dispatch.finds.endHover, LEAVE_MS, tab)
  }

  return (
    <>
      <TipsBar {...{ tab, finds, open }} stay={() => clearTimeout(leaving.current)} leave={leave} />
      <button
        type="button"
        className={clsx('finds-ball', isGrown && 'grown')}
        aria-label={`网页资源 ${list.length}`}
        onMouseEnter={enter}
        onMouseLeave={leave}
        onClick={() => {
          reportFinds(store.getState(), tab, 'click', 'sniffer_ball_click', { c: 'sniffer', d: 'ball' })
          setGrown(true)
          setTimeout(() => {
            setGrown(false)
            open()
          }, GROW_MS)
        }}
      >
        <img src={ballPicture} width={56} height={56} alt="" />
        <span className="finds-count">{list.length}</span>
      </button>
    </>
  )
}

interface TipsBarProps extends BallProps {
  readonly open: () => void
  readonly stay: () => void
  readonly leave: () => void
}

function TipsBar({ tab, finds, open, stay, leave }: TipsBarProps) {
  const { list, tips } = finds
  const [hasMenu, setMenu] = useState(false)
  const [first] = list
  const isOne = list.length === 1
  const isLag = tips === 'auto_loading'
  const [title, line] = isLag
    ? ['检测到视频播放卡顿', '尝试云收藏至网盘可流畅播放']
    : list.some(({ kind }) => kind === 'video')
      ? ['检测到网页存在视频资源', '资源存网盘可流畅播放']
      : ['检测到网页存在资源', isOne ? '资源存网盘可在线查看' : '资源存网盘可在线查看或播放']

  const report = (name: string, fields = {}) =>
    reportFinds(store.getState(), tab, 'click', name, { ...TIPS, scene: tips, ...fields })
  useEffect(() => {
    if (tips) reportFinds(store.getState(), tab, 'exposure', 'sniffer_tips_show', { ...TIPS, scene: tips })
    else setMenu(false)
  }, [tab, tips])

  function hide(name: string) {
    report(name)
    dispatch.finds.update({ tab, tips: undefined })
  }

  return (
    <section
      className={clsx('finds-tips', tips && 'shown')}
      inert={!tips}
      onMouseEnter={stay}
      onMouseLeave={leave}
      aria-label={title}
    >
      <p>
        <strong>{title}</strong>
        {line}
      </p>
      <button
        type="button"
        className={clsx('finds-button', !isOne && 'main')}
        onClick={() => {
          report('sniffer_tips_open')
          dispatch.finds.openDialog({ tab, name: 'list', entry: ENTRY })
        }}
      >
        查看资源
      </button>
      {isOne && first && (
        <button
          type="button"
          className="finds-button main"
          onClick={() => {
            const about = { drivesave_file_type: reportKind(first), file_name: first.name }
            report('sniffer_tips_drivesave', about)
            open()
          }}
        >
          {first.kind === 'video' ? '流畅播放' : '转存网盘'}
        </button>
      )}
      <span className="finds-tips-end">
        <button type="button" onClick={() => hide('sniffer_tips_close')}>
          收起
        </button>
        {!areTipsOff() && (
          <button
            type="button"
            className="finds-tips-more"
            aria-label="更多"
            aria-expanded={hasMenu}
            onClick={() => setMenu(!hasMenu)}
          />
        )}
        {hasMenu && (
          <span className="finds-menu" role="menu">
            <button type="button" role="menuitem" onClick={() => hide('sniffer_tips_close')}>
              收起
            </button>
            <button
              type="button"
              role="menuitem"
              onClick={() => {
                turnTipsOff()
                hide('sniffer_tips_shut')
              }}
            >
              收起且不再展示
            </button>
          </span>
        )}
      </span>
    </section>
  )
}
