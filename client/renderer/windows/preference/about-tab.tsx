import { shell } from '#shell/page'
import logo from '../../look/pictures/logo.svg'
import { DebugModeTrigger } from './debug-mode-trigger.tsx'

export function AboutTab() {
  return (
    <div className="about">
      <img src={logo} width={72} height={72} alt="" />
      <div>
        <p className="about-name">Vemlo网盘</p>
        <p>版本 {shell.startRecord['version'] ?? 'unknown'}</p>
      </div>
      <DebugModeTrigger />
    </div>
  )
}
