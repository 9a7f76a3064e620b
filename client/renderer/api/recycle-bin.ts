import { ESelectMode } from '#shared/enumeration.ts'
import { ApiBase, type DataAndMetadata } from './api-base.ts'
import type { DriveFile } from './drive-file.ts'
import { type ServerTask, untilAnswered, wrapWithAsyncTask } from './server-tasks.ts'

interface RecycleRequest {
  sortArr?: readonly string[]
  _page?: number
  _size?: number
  [field: string]: unknown
}

interface RecycleSelection {
  /** `record_id` of the entries. */
  record_list: readonly string[]
  [field: string]: unknown
}

type Answer = Promise<DataAndMetadata<ServerTask>>

const isDeepTime = (field: string) => field === 'invisible_remain' || field === 'move_deep_recycle_at'

/** Deleted files and folders. Calls that change something resolve when the service has finished the change. */
class RecycleBinApi extends ApiBase {
  /**
   * Converts a sort order for the recycle bin. There, the service can't list folders before files, and it sorts by
   * `move_deep_recycle_at` instead of `invisible_remain`.
   */
  getSortStr(sortArr: readonly string[] = []): string {
    return sortArr
      .map(item => item.split(':') as [string, ...string[]])
      .filter(([field]) => field !== 'file_type')
      .map(([field, ...order]) => [isDeepTime(field) ? 'move_deep_recycle_at' : field, ...order].join(':'))
      .join(',')
  }

  fetchList({
    sortArr,
    ...fields
  }: RecycleRequest = {}): Promise<DataAndMetadata<{ list: DriveFile[]; total: number }>> {
    const query = { _page: 1, _size: 50, ...fields, sort: this.getSortStr(sortArr) }
    return this.get('/1/clouddrive/file/recycle/list', query, { needRetry: true })
  }

  recover(selection: RecycleSelection): Answer {
    const body = { select_mode: ESelectMode.MULTI, only_recycle: false, ...selection }
    return this.change('/1/clouddrive/file/recycle/recover', body)
  }

  remove(selection: RecycleSelection): Answer {
    const body = { select_mode: ESelectMode.MULTI, ...selection }
    return this.change('/1/clouddrive/file/recycle/remove', body)
  }

  clearAll(): Answer {
    return this.remove({ select_mode: ESelectMode.ALL, record_list: [] })
  }

  private change(path: string, body: object): Answer {
    return wrapWithAsyncTask(() => untilAnswered(write => this.post(path, body, { write })))
  }
}

export const RecycleApi = new RecycleBinApi()
