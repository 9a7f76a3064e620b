import { useEffect, useState } from 'react'
import { isMac } from '#shared/platform.ts'
import { appQuenta, logPageView, perfMark } from '#shared/tracking/index.ts'
import { bridge } from '../../foundation/bridge.ts'
import logo from '../../look/pictures/logo.svg'
import productName from '../../look/pictures/product-name.svg'
import { PlainToasts } from '../../look/plain-toasts.tsx'
import { WindowFrame } from '../../look/window-frame.tsx'
import { loginWindowStore, useLoginWindow, type Visibility } from './login-window-store.ts'
import './login-window.css'
import { PhoneLogin } from './phone-login.tsx'
import closePicture from './pictures/close.svg'
import { QrCodeLogin } from './qr-code-login.tsx'
import { createLoginTrackTools } from './track-tools.ts'
import { WechatLogin } from './wechat-login.tsx'

const LoginTab = {
  wechat: { label: '微信扫码登录', exposure: 'qrcode' },
  scan: { label: 'Vemlo扫码登录', exposure: 'scan' },
  mobile: { label: '短信登录', exposure: 'mobile' },
} as const
type LoginTab = keyof typeof LoginTab
const TABS = Object.keys(LoginTab) as LoginTab[]

const WHERE = { where: 'pclogin' }

export function LoginWindow() {
  const [tab, setTab] = useState<LoginTab>('wechat')
  const [scanTools] = useState(() => createLoginTrackTools({ key: 'scan', options: { c1: 'scan' } }))
  const [mobileTools] = useState(() => createLoginTrackTools({ key: 'mobile', options: { c1: 'mobile' } }))
  const inited = useLoginWindow(({ inited }) => inited)
  const source = useLoginWindow(({ source }) => source)
  const hasEnded = useLoginWindow(({ hasEnded }) => hasEnded)

  useEffect(() => {
    perfMark.mark('win/didRender')
    loginWindowStore.dispatch.app.init().catch(error => console.error('[LoginWindow]', error))
  }, [])

  useEffect(() => {
    if (!inited) return
    const { isLogout } = loginWindowStore.getState().app
    logPageView('LOGIN', { ...WHERE, from: isLogout ? 'logout' : 'app_start' })
  }, [inited])

  useEffect(() => {
    const d = LoginTab[tab].exposure
    appQuenta.exposure(`component_${d}`, { b: 'weblogin', c: 'login', d, ...WHERE })
    if (!loginWindowStore.getState().app.policyUrlReady) void loginWindowStore.dispatch.app.getPolicyUrl()
  }, [tab])

  function choose(next: LoginTab) {
    setTab(next)
    appQuenta.click('login_way', { c: 'login', d: 'way', login_way: next, ...WHERE })
  }

  const visibility = (of: LoginTab): Visibility => (of === tab ? 'visible' : 'hidden')
  return (
    <WindowFrame className="login-window">
      <div className="login-drag-bar" />
      {!isMac() && (
        <button type="button" className="login-close" title="关闭" onClick={() => bridge.invoke('app.close')}>
          <img src={closePicture} width={22} height={22} alt="" />
        </button>
      )}
      <header className="login-header">
        {source === 'pc_bt' ? (
          <div className="login-guide">
            <h1>
              登录
              <img src={productName} width={97} height={41} alt="Vemlo网盘" />
            </h1>
            <p>一键秒存该BT种子</p>
          </div>
        ) : (
          <>
            <img src={logo} width={48} height={48} alt="" />
            <img src={productName} width={97} height={41} alt="Vemlo网盘" />
          </>
        )}
      </header>
      {hasEnded && (
        <p className="login-reason" role="status">
          登录已失效，请重新登录
        </p>
      )}
      <div className="login-tabs" role="tablist">
        <div className="login-tab-slider" style={{ transform: `translateX(${132 * TABS.indexOf(tab)}px)` }} />
        {TABS.map(name => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={name === tab}
            className="login-tab"
            onClick={() => choose(name)}
          >
            {LoginTab[name].label}
          </button>
        ))}
      </div>
      <div className="login-ways">
        <WechatLogin visibility={visibility('wechat')} />
        <QrCodeLogin visibility={visibility('scan')} trackTools={scanTools} />
        <PhoneLogin visibility={visibility('mobile')} trackTools={mobileTools} />
      </div>
      <PlainToasts />
    </WindowFrame>
  )
}
