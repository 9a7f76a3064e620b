import { useEffect } from 'react'
import { UPDATE_STATUS } from '#shared/enumeration.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import type { UpdaterStatus } from '#shared/updates.ts'
import { shell } from '#shell/page'
import { bridge } from '../foundation/bridge.ts'
import logo from '../look/pictures/logo.svg'
import { store, useSelector } from './store.ts'

interface Stage {
  readonly title: string
  /** What the button says; it can be pressed only when the new version is there. */
  readonly action?: string
  readonly tip?: string
}

function stageOf({ status, updateInfo, progressInfo }: UpdaterStatus): Stage {
  const version = updateInfo?.version ?? '--'
  switch (status) {
    case UPDATE_STATUS.UPDATE_AVAILABLE:
    case UPDATE_STATUS.DOWNLOAD_PROGRESS:
      return {
        title: `发现新版本 ${version}，正在下载安装程序...`,
        action: `已下载 ${Math.floor(progressInfo?.percent ?? 0)}%`,
      }
    case UPDATE_STATUS.FINISHED:
      return {
        title: `新版本 ${version} 已安装，请立即重启应用`,
        action: '重启应用',
        tip: `重启后，应用版本升级为 ${version}`,
      }
    case UPDATE_STATUS.UPDATE_NOT_AVAILABLE:
      return { title: '已经是最新版本' }
    case UPDATE_STATUS.ERROR:
      return { title: `新版本 ${version} 更新异常，请稍后重试！` }
    default:
      return { title: '正在检查新版本...' }
  }
}

/** Being opened is asking for a check. */
export function UpdateTab() {
  const updater = useSelector(state => state.updater)
  useEffect(() => {
    const { status } = store.getState().updater
    appQuenta.exposure('update_panel_show', { c: 'update_panel', status, not_product_log: 1 })
    bridge.invoke('updater.tryCheckUpdates').catch(error => console.error('[updater]', error))
  }, [])
  const { title, action, tip } = stageOf(updater)
  const notes = [updater.updateInfo?.releaseNotes ?? []].flat().join('\n')
  const isReady = updater.status === UPDATE_STATUS.FINISHED

  function restart() {
    const spot = { c: 'function', d: 'sepup_updater' }
    appQuenta.click('setting_check_update_con', { ...spot, up_status: updater.status })
    bridge.invoke('updater.quitAndInstall').catch(() => {}) // the client ends
  }

  return (
    <div className="about update">
      <img src={logo} width={72} height={72} alt="" />
      <div>
        <p className="about-name" role="status">
          {title}
        </p>
        <p>当前版本：{shell.startRecord['version'] ?? 'unknown'}</p>
        {notes && (
          <div className="update-notes">
            {notes.split('\n').map((line, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike, and stay where they are.
              <p key={at}>{line}</p>
            ))}
          </div>
        )}
        <div className="update-actions">
          {tip && <span>{tip}</span>}
          {action && (
            <button type="button" className="update-restart" disabled={!isReady} onClick={restart}>
              {action}
            </button>
          )}
        </div>
      </div>
    </div>
  )
}
