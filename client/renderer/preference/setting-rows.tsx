import type { ComponentType } from 'react'
import type { DeepPartial } from '#shared/bridge-methods.ts'
import { envConfig } from '#shared/env-config.ts'
import type { UserPreference } from '#shared/user-preference.ts'
import { DownloadFolder } from './download-folder.tsx'
import { UploadFolder } from './upload-folder.tsx'

/** A switch: what it reads and changes of the settings. */
export interface Option {
  readonly label: string
  readonly isOn: (preference: UserPreference) => boolean
  readonly turn: (on: boolean) => DeepPartial<UserPreference>
  /** For analytics. */
  readonly click?: string
  readonly isListed?: () => boolean
}

export interface SettingRow {
  readonly label: string
  readonly Content?: ComponentType
  readonly options?: readonly Option[]
}

const permission = (
  name: keyof UserPreference['permissionSwitch'],
  label: string,
  click: string,
): Option => ({
  label,
  isOn: ({ permissionSwitch }) => permissionSwitch[name] ?? false,
  turn: on => ({ permissionSwitch: { [name]: on } }),
  click,
})

export const SETTING_ROWS: readonly SettingRow[] = [
  { label: '下载位置', Content: DownloadFolder },
  { label: '上传位置', Content: UploadFolder },
  {
    label: '权限设置',
    options: [
      permission('notificationEnable', '开启桌面通知', 'sepup_unction_desktop'),
      {
        ...permission('floatingWinEnable', '开启桌面悬浮球', 'sepup_unction_noticeball'),
        isListed: () => envConfig.enableFloatWindow === true,
      },
    ],
  },
]
