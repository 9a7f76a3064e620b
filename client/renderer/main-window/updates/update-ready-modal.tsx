import { useEffect, useState } from 'react'
import { UPDATE_STATUS } from '#shared/enumeration.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { bridge } from '../../foundation/bridge.ts'
import { useSelector } from '../../store/index.ts'
import './update-ready-modal.css'

const SHOWN_MS = 30_000
const AGAIN_MS = 86_400_000
const SPOT = { c: 'function', d: 'update_check' }

/** When each version was offered last, in this window's life. */
const offered = new Map<string, number>()

/** Offers to restart into the version that is there, once a day for a while. */
export function UpdateReadyModal() {
  const { status, updateInfo } = useSelector(state => state.updater)
  const version = status === UPDATE_STATUS.FINISHED ? updateInfo?.version : undefined
  const [shown, setShown] = useState<string>()
  useEffect(() => {
    if (!version || Date.now() - (offered.get(version) ?? -AGAIN_MS) < AGAIN_MS) return
    offered.set(version, Date.now())
    setShown(version)
    appQuenta.exposure(document.hidden ? 'upgrade_update_show_hidden' : 'upgrade_update_show', SPOT)
    const timer = setTimeout(setShown, SHOWN_MS, undefined)
    return () => clearTimeout(timer)
  }, [version])

  if (!shown || shown !== version) return null
  return (
    <aside className="updated-resume-modal-box">
      <span className="updated-resume-box-ico">v {version}</span>
      <div className="updated-resume-text">
        <p className="updated-resume-title">更新即将完成，是否立即重启应用？</p>
        <p className="updated-resume-tip">重启后，应用版本升级为 {version}</p>
      </div>
      <button
        type="button"
        className="updated-resume-button"
        onClick={() => {
          appQuenta.click('upgrade_update_con', SPOT)
          setShown(undefined)
          bridge.invoke('updater.quitAndInstall').catch(() => {}) // the client ends
        }}
      >
        重启应用
      </button>
    </aside>
  )
}
