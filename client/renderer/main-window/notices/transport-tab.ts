import { dispatch, store } from '../../store/index.ts'
import type { TransferTab } from '../../store/transfer-lists.ts'
import type { CloudTab } from '../cloud-tasks/cloud-task-model.ts'

/** Where in the transfers somebody wants to go. */
export interface TabRequest {
  /** "#/transport/upload" … */
  readonly hash: string
  readonly tab?: TransferTab | CloudTab | undefined
  /** A folder task, whose content is shown. */
  readonly localTaskId?: string | undefined
}

/** Only addresses of this window: what other windows send must lead nowhere else. */
export function goToHash(hash: unknown): void {
  if (typeof hash === 'string' && hash.startsWith('#/')) location.hash = hash
}

export function navigateTo(path: string): void {
  goToHash(`#${path}`)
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
