import { ETaskStatus } from '#shared/enumeration.ts'
import { getFileFormatForTracking } from '#shared/file-types/type-key.ts'
import { memberTypeNumber } from '#shared/navigation/members.ts'
import { store } from '../../../store/index.ts'
import type { CloudTaskItem } from './cloud-task.ts'

/** Returns what analytics get about the page of cloud-save tasks, and about `task` if it is given. */
export function cloudTrackParams(task?: CloudTaskItem) {
  const { user, cloudTask } = store.getState()
  const { activeTab } = cloudTask
  return {
    user_type: memberTypeNumber(user.memberInfo?.member_type),
    tab: activeTab === 'running' ? 'going' : 'finished',
    filecnt: cloudTask[activeTab].count,
    ...(task && { file_name: task.name }),
    ...(task?.status === ETaskStatus.FINISH && {
      drivesave_file_type: getFileFormatForTracking({
        file_name: task.name,
        file_type: task.file_type,
        format_type: task.formatType ?? '',
      }),
    }),
  }
}
