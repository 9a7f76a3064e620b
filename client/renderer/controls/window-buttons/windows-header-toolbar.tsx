import { useSyncExternalStore } from 'react'
import { shell } from '#shell/page'
import { bridge } from '../../foundation/bridge.ts'
import { pressOnce } from '../second-click.ts'
import './windows-header-toolbar.css'

interface WindowsHeaderToolbarProps {
  readonly isShowFullBtn?: boolean
  readonly isShowNormalBtn?: boolean
  readonly isShowCloseBtn?: boolean
  /** What the close button does. By default, it hides the window. */
  readonly onClose?: () => void
}

type WindowCall = 'app.minimize' | 'app.maximize' | 'app.normalize' | 'app.close'

/**
 * The buttons to minimise, maximise and close the window. The page draws them, since the desktop draws no frame around
 * our windows.
 */
export function WindowsHeaderToolbar({
  isShowFullBtn = true,
  isShowNormalBtn = true,
  isShowCloseBtn = true,
  onClose,
}: WindowsHeaderToolbarProps) {
  const maximized = useSyncExternalStore(shell.windowState.onChange, () => shell.windowState.maximized)
  const call = (method: WindowCall) => () => {
    bridge.invoke(method).catch(error => console.error(`[WindowsHeaderToolbar] ${method}`, error))
  }
  // After the first of several quick clicks, another window can have the focus. The other clicks must not close that
  // window, too.
  const minimize = pressOnce(call('app.minimize'))
  const close = pressOnce(onClose ?? call('app.close'))
  return (
    <div className="window-header-toolbar-container">
      {isShowFullBtn && (
        <button type="button" className="header-icon-item header-icon-mini" title="最小化" {...minimize} />
      )}
      {isShowNormalBtn && (
        <button
          type="button"
          className={`header-icon-item ${maximized ? 'header-icon-normal' : 'header-icon-full'}`}
          title={maximized ? '还原' : '最大化'}
          onClick={call(maximized ? 'app.normalize' : 'app.maximize')}
        />
      )}
      {isShowCloseBtn && (
        <button type="button" className="header-icon-item header-icon-close" title="关闭" {...close} />
      )}
    </div>
  )
}
