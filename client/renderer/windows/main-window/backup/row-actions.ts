import type { BackupFolder } from '#shared/backup/commands.ts'
import { BackupTypeLabel } from '#shared/backup/kinds.ts'
import { backupTabFirst, backupTabSecond } from '#shared/backup/trackers.ts'
import { ETaskStatus } from '#shared/enumeration.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { WORKING_STATUSES } from '#shared/transfers/task-tables.ts'
import { toast } from '../../../foundation/toast.ts'
import { dispatch } from '../../../store/index.ts'
import { locateCloudFile } from '../../../store/lists/cloud-location.ts'
import { showLocalTaskItem } from '../../../store/transfers/task-location.ts'
import type { BackupRowActions } from './backup-row.tsx'
import { isFolderRow } from './backup-texts.ts'
import { openRemoveBackup } from './open-dialogs.ts'

const TRANSFER = { c: 'function', d: 'transfer', transport: 'backup' }

function askToRemove(task: BackupFolder): void {
  const label = BackupTypeLabel[task.backupType]
  openRemoveBackup({ task, ...(label && { title: `即将移除${label}自动备份` }) })
}

function previewBackupFile({ status, fid }: TaskRecord): void {
  if (status === ETaskStatus.FINISH && fid) {
    void dispatch.preview.openWithFid({ fid, fileListSource: 'backup_tab' })
  } else toast.error('暂时无法打开，请稍后重试')
}

export const rowActions: BackupRowActions = {
  onOpen(task) {
    if (isFolderRow(task)) {
      appQuenta.click('filelist_view', { c: 'filelist', d: 'view' })
      void dispatch.backupTask.intoDir(task)
      return
    }
    appQuenta.click('click_file', { c: 'filelist', d: 'select' })
    if (WORKING_STATUSES.includes(task.status)) toast.warning('任务进行中，完成后再试')
    else if (task.status === ETaskStatus.ERROR) rowActions.onResume(task)
    else previewBackupFile(task)
  },
  onPause(task) {
    if (isFolderRow(task)) backupTabFirst.taskListStopBackupClick()
    else backupTabSecond.taskListStopClick()
    void dispatch.backupTask.pauseOne(task)
  },
  onResume(task) {
    const isPaused = task.status === ETaskStatus.PAUSE
    if (!isFolderRow(task)) {
      appQuenta.click(isPaused ? 'click_restart' : 'click_again', TRANSFER)
      if (isPaused) backupTabSecond.taskListStartBackupClick()
      else backupTabSecond.taskListRetryClick()
    } else if (isPaused) backupTabFirst.taskListStartBackupClick()
    else backupTabFirst.taskListRetryBackupClick()
    void dispatch.backupTask.resumeOne(task)
  },
  onRemove(task) {
    appQuenta.click('click_remove', { c: 'function', d: 'remove' })
    if (isFolderRow(task)) {
      backupTabFirst.taskListDeleteClick()
      askToRemove(task)
    } else void dispatch.backupTask.removeFile(task)
  },
  onReason(task) {
    backupTabFirst.taskListErrorReasonClick()
    void dispatch.backupTask.updateDetailPageTab('error')
    void dispatch.backupTask.intoDir(task)
  },
  onLocalFolder(task) {
    if (isFolderRow(task)) backupTabFirst.taskListLocalViewClick()
    void showLocalTaskItem(task)
  },
  onCloudFolder(task) {
    appQuenta.click('filelist_going', { c: 'filelist', d: 'going' })
    if (isFolderRow(task)) backupTabFirst.taskListCloudViewClick()
    void locateCloudFile(task)
  },
}
