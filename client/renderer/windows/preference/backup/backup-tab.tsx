import { useEffect, useState } from 'react'
import type { EBackupType } from '#shared/backup/kinds.ts'
import { backupSetting } from '#shared/backup/trackers.ts'
import { getQueryParam } from '#shared/url.ts'
import { bridge } from '../../../foundation/bridge.ts'
import { useSelector } from '../store.ts'
import './backup-tab.css'
import { useBackupPreference } from '../../../backups/use-backup-preference.ts'
import { PreferenceGroup } from './preference-group.tsx'
import { RemoveBackupDialog } from './remove-backup-dialog.tsx'

const SECTIONS: readonly { readonly title: string; readonly types: readonly EBackupType[] }[] = [
  { title: '电脑备份', types: ['desktop', 'downloads', 'documents', 'specify'] },
  { title: '应用备份', types: ['weixin', 'qq'] },
]
const EXPAND = 'expand'

/** The settings for backups: which folders are backed up, which of their files, and when. */
export function BackupTab() {
  const isLogin = useSelector(state => state.user.isLogin)
  const { preference, change } = useBackupPreference()
  const [removed, setRemoved] = useState<EBackupType>()
  const asked = getQueryParam('backup')
  const opened = asked?.startsWith(EXPAND) ? asked.slice(EXPAND.length) : undefined
  useEffect(() => backupSetting.backupSetPopExposure(), [])

  if (!isLogin) {
    return (
      <div className="backup-nobody">
        <p>请登录后再查看备份设置选项</p>
        <button type="button" onClick={() => void bridge.invoke('biz.reshowMainOrLoginWin')}>
          登录网盘
        </button>
      </div>
    )
  }
  if (!preference) return <div className="backup-nobody backup-loading" role="status" aria-label="加载中" />
  return (
    <div className="backup-tab">
      {SECTIONS.map(({ title, types }) => (
        <section key={title} aria-label={title}>
          <h2>{title}</h2>
          {types.map(type => (
            <PreferenceGroup
              key={type}
              type={type}
              preference={preference}
              change={change}
              isOpened={type === opened}
              onRemove={() => setRemoved(type)}
            />
          ))}
        </section>
      ))}
      {removed && <RemoveBackupDialog type={removed} onClose={() => setRemoved(undefined)} />}
    </div>
  )
}
