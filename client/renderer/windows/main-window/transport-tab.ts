import type { TabRequest } from '#shared/window-commands.ts'
import { dispatch, store } from '../../store/index.ts'
import { goToHash } from './navigate.ts'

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
