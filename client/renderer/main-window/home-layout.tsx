import { Button } from 'antd'
import { useEffect } from 'react'
import { formatSize } from '#shared/formats/numbers.ts'
import { shell } from '#shell/page'
import { bridge } from '../foundation/bridge.ts'
import { getMemberLevelInfo } from '../icons/pictures.ts'
import logo from '../look/pictures/logo.svg'
import productName from '../look/pictures/product-name.svg'
import { MODAL_NAMES, ModalRegistry } from '../modals/registry.tsx'
import { ShareDialogHost } from '../modals/share-dialog-host.tsx'
import { dispatch, useSelector } from '../store/index.ts'
import './home-layout.css'

const REFRESH_MS = 3_600_000

export function HomeLayout() {
  const isLogin = useSelector(state => state.user.isLogin)
  useEffect(() => {
    void dispatch.sys.initAll()
  }, [])
  useEffect(() => {
    if (!isLogin) return
    const timer = setInterval(() => void dispatch.user.updateAllInfo(), REFRESH_MS)
    return () => clearInterval(timer)
  }, [isLogin])
  return (
    <div className="home-layout">
      <header className="row-a">
        <img src={logo} width={28} height={28} alt="" />
        <img src={productName} height={30} alt="Vemlo网盘" />
        <WindowButton title="最小化" line="M4 8h8" onClick={() => bridge.invoke('app.minimize')} />
        <WindowButton title="关闭" line="m4 4 8 8M12 4l-8 8" onClick={() => bridge.invoke('app.close')} />
      </header>
      <UserCard />
      <ModalRegistry />
      <ShareDialogHost />
    </div>
  )
}

function UserCard() {
  const { nickname, avatarUri } = useSelector(state => state.user.userInfo)
  const memberInfo = useSelector(state => state.user.memberInfo)
  const avatar = avatarUri?.startsWith('http') ? shell.pictureUrl(avatarUri) : avatarUri
  const level = getMemberLevelInfo(memberInfo?.member_type, true)
  const { use_capacity = 0, total_capacity = 0 } = memberInfo ?? {}
  const share = total_capacity ? Math.min(100, (use_capacity / total_capacity) * 100) : 0
  return (
    <section className="user-card">
      <img className="user-card-avatar" src={avatar} alt="" />
      <h1>{nickname || '\u00a0'}</h1>
      <p className="row-a user-card-tier">
        {memberInfo && (
          <>
            <img src={level.icon} height={16} alt="" />
            {level.vipName}
          </>
        )}
      </p>
      <div className="user-card-capacity">
        <div style={{ width: `${share}%` }} />
      </div>
      <p>{memberInfo ? `${formatSize(use_capacity)} / ${formatSize(total_capacity)}` : '\u00a0'}</p>
      <Button onClick={() => dispatch.modal.open({ name: MODAL_NAMES.CONFIRM_EXIT })}>退出登录</Button>
    </section>
  )
}

interface WindowButtonProps {
  readonly title: string
  readonly line: string
  readonly onClick: () => void
}

function WindowButton({ title, line, onClick }: WindowButtonProps) {
  return (
    <button type="button" className="window-button" title={title} onClick={onClick}>
      <svg viewBox="0 0 16 16" width="16" height="16" aria-hidden="true">
        <path d={line} fill="none" stroke="currentColor" strokeWidth="1.3" strokeLinecap="round" />
      </svg>
    </button>
  )
}
