import { ETaskStatus } from '#shared/enumeration.ts'
import { envConfig } from '#shared/env-config.ts'
import { tryDriveRequest } from '#shared/request/index.ts'
import { WORKING_STATUSES } from '#shared/transfers/task-tables.ts'
import { toTaskError } from '../base-task.ts'
import { fetchTypeOf } from './backup-api.ts'
import type { BackupDirTask } from './backup-dir-task.ts'

interface TypeStatus {
  readonly backupId: string
  readonly startAt: number
  readonly status: ETaskStatus
  readonly code?: string
  readonly msg?: string
}

/** Other devices of the user show one state for each kind of folder, by the service's names of the kinds. */
export class TypeStatuses {
  private told = new Map<string, TypeStatus>()

  tell(folders: Iterable<BackupDirTask>): void {
    const now = Date.now()
    const statuses = new Map<string, TypeStatus>()
    for (const { backupType, place, status, errorInfo } of folders) {
      const type = fetchTypeOf(backupType)
      const other = statuses.get(type)
      if (other && priorityOf(status) < priorityOf(other.status)) continue
      const error =
        status === ETaskStatus.ERROR && errorInfo ? toTaskError(errorInfo.originErr ?? errorInfo) : undefined
      statuses.set(type, {
        backupId: place.backupId,
        startAt: this.told.get(type)?.startAt ?? now,
        status,
        ...(error && { code: String(error.code), msg: error.tips }),
        ...(status === ETaskStatus.PAUSE && { code: '0', msg: '' }),
      })
    }
    for (const [type, status] of statuses) {
      const before = this.told.get(type)
      const isSame =
        before && priorityOf(before.status) === priorityOf(status.status) && before.code === status.code
      if (!isSame) post(type, status)
    }
    this.told = statuses
  }
}

/** Among several folders of a kind the busiest counts. */
function priorityOf(status: ETaskStatus): 1 | 2 | 3 | 4 {
  if (WORKING_STATUSES.includes(status)) return 4
  if (status === ETaskStatus.PAUSE) return 3
  return status === ETaskStatus.ERROR ? 2 : 1
}

/** The next change is told anyway, so nobody waits for the answer. */
function post(type: string, { backupId, startAt, status, code, msg }: TypeStatus): void {
  void tryDriveRequest({
    url: `${envConfig.cloudDriveUrl}/1/clouddrive/backup/task/sync`,
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    data: {
      backup_id: backupId,
      start_at: startAt,
      backup_type: type,
      backup_status: 5 - priorityOf(status),
      code,
      msg,
    },
    retry: 1,
  }).then(([error]) => {
    if (error) console.log('postMultipleStatus error:', error.message)
  })
}
