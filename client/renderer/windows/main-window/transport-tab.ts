import { dispatch, store } from '../../store/index.ts'
import type { TransferTab } from '../../store/transfers/transfer-lists.ts'
import type { CloudTab } from './cloud-tasks/cloud-task-model.ts'
import { goToHash } from './navigate.ts'

/** Where in the transfers somebody wants to go. */
export interface TabRequest {
  /** "#/transport/upload" … */
  readonly hash: string
  readonly tab?: TransferTab | CloudTab | undefined
  /** A folder task, whose content is shown. */
  readonly localTaskId?: string | undefined
}

export function gotoTransportTab({ hash, tab, localTaskId }: TabRequest): void {
  const name = hash.startsWith('#/transport/upload')
    ? 'uploadTask'
    : hash.startsWith('#/transport/download')
      ? 'downloadTask'
      : undefined
  if (name) {
    if (tab && tab !== store.getState()[name].activeTab) dispatch[name].changeTab(tab)
    if (localTaskId) void dispatch[name].intoDirById(localTaskId)
  }
  if (hash.startsWith('#/transport/cloud') && tab) dispatch.cloudTask.showTab(tab)
  goToHash(hash)
}
