import { backupFileTypeConfig, buildBackupExtFilter } from '#shared/backup/file-types.ts'
import type { EBackupType } from '#shared/backup/kinds.ts'
import { type BackupPreference, EBackupMode, entryName } from '#shared/backup/preference.ts'
import type { FolderRules } from '../../folders/index.ts'
import type { FolderSetting } from './backup-dir-task.ts'

/** Longer endings don't count as extensions. Chat programs add them to the names of temporary files. */
const LONGEST_EXTENSION = 32

/**
 * Returns the rules for which files of a folder are backed up. They depend on the kind of folder, and on the categories
 * that the user has ticked.
 */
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

/** Converts the user's settings for a kind of folder into the form that its backup uses. */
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
    // Backups of chosen folders and office documents have no switch. They are on until the user removes them.
    enable: type === 'specify' || type === 'office' || enable,
    extFilter: rules.extFilter,
    rules: { ...rules, leftOut: clientFilters },
    backupMode,
    backupOptimize,
  }
}
