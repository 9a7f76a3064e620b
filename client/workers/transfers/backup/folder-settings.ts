import { backupFileTypeConfig, buildBackupExtFilter } from '#shared/backup/file-types.ts'
import type { EBackupType } from '#shared/backup/kinds.ts'
import { type BackupPreference, EBackupMode, entryName } from '#shared/backup/preference.ts'
import type { FolderRules } from '../../folders/index.ts'
import type { FolderSetting } from './backup-dir-task.ts'

/** A program made up what stands behind the dot. */
const LONGEST_EXTENSION = 32

/** Which files of such a folder are the user's, of the kinds that he has ticked. */
export function folderRules(
  type: EBackupType,
  fileTypes: readonly string[],
  ownFolders: readonly string[],
): FolderRules & Pick<FolderSetting, 'extFilter'> {
  return {
    extFilter: buildBackupExtFilter(fileTypes, type),
    fineGrainedDirs: backupFileTypeConfig.getRule(type, fileTypes),
    forbidden: ownFolders,
    ...(type === 'weixin' && { longestExtension: LONGEST_EXTENSION }),
  }
}

/** What the user has set for a kind of folder, in the words of those who look for files and bring them up. */
export function folderSetting(
  type: EBackupType,
  preference: BackupPreference,
  ownFolders: readonly string[],
): FolderSetting {
  const { enable = false, setting = {} } = preference[entryName(type)] ?? {}
  const { backupMode = EBackupMode.EAGERLY_UPDATE, backupOptimize = {}, clientFilters } = setting
  const fileTypes = setting.fileTypes ?? backupFileTypeConfig.getDefault(type)
  const rules = folderRules(type, fileTypes, ownFolders)
  return {
    // Folders that the user chose himself have no switch, and office documents come only while theirs is on.
    enable: type === 'specify' || type === 'office' || enable,
    extFilter: rules.extFilter,
    rules: { ...rules, leftOut: clientFilters },
    backupMode,
    backupOptimize,
  }
}
