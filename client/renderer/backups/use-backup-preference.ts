import { useEffect, useState } from 'react'
import type { EBackupType } from '#shared/backup/kinds.ts'
import { type BackupPreference, type BackupSetting, entryName } from '#shared/backup/preference.ts'
import { backupSetting } from '#shared/backup/trackers.ts'
import { bridge } from '../foundation/bridge.ts'
import { toast } from '../foundation/toast.ts'

/** Undefined until it is read. It follows what other windows change. */
export function useBackupPreference(): BackupPreference | undefined {
  const [preference, setPreference] = useState<BackupPreference>()
  useEffect(() => {
    void readPreference().then(setPreference)
    return bridge.on('backup:preference:change', setPreference)
  }, [])
  return preference
}

/** As it is on the disk now: folders come and go. */
export const readPreference = () => bridge.invoke('user.getBackupPreference')

export function changeSetting(type: EBackupType, before: BackupPreference, setting: BackupSetting): void {
  const entry = before[entryName(type)]
  backupSetting.backupSetItemClick(type, { ...entry?.setting, ...setting }, entry?.enable === true)
  bridge.invoke('user.setBackupPreference', { [entryName(type)]: { setting } }).catch(error => {
    console.error('[preference]', error)
    toast.error('设置失败！！')
  })
}
