import { fileListBus } from '../store/buses.ts'
import { dispatch } from '../store/index.ts'

/** The first page of the list on screen, anew and from its top. */
export function refreshList(): void {
  void dispatch.file.loadTableFiles()
  dispatch.file.changeListFile({ selectedRowKeys: [] })
  fileListBus.emit('SET_SCROLL_TOP', 0)
}

/** What the user sees of his drive and of himself. */
export function refreshCurrentView({ needRefreshList = true } = {}): void {
  void dispatch.user.updateAllInfo()
  if (needRefreshList) refreshList()
}
