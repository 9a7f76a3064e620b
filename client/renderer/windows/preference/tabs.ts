import type { ComponentType } from 'react'
import { backupSetting } from '#shared/backup/trackers.ts'
import { AboutTab } from './about-tab.tsx'
import { BackupTab } from './backup/backup-tab.tsx'
import { SettingTab } from './setting-tab.tsx'
import type { PreferenceState } from './store.ts'
import { UpdateTab } from './update-tab.tsx'

interface Tab {
  /** The tab's identifier. Other windows send it to open the preferences at this tab. */
  readonly key: string
  readonly title: string
  readonly Component: ComponentType
  readonly isListed?: (state: PreferenceState) => boolean
  readonly onClick?: () => void
}

/** The window shows the first tab, unless another window asks for a different one. */
export const TABS: readonly Tab[] = [
  { key: 'setting', title: '功能设置', Component: SettingTab },
  {
    key: 'backup',
    title: '自动备份',
    Component: BackupTab,
    isListed: ({ user }) => user.enableFileBackup,
    onClick: () => backupSetting.backupSetClick(),
  },
  { key: 'update', title: '检查更新', Component: UpdateTab },
  { key: 'about', title: '关于', Component: AboutTab },
]
