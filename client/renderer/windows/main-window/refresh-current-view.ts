import { fileListBus } from '../../store/buses.ts'
import { dispatch, store } from '../../store/index.ts'
import { getHashPath, parseListPath } from '../../store/lists/list-route.ts'
import { tellFailedReload } from './lists/list-control.ts'

/** Their screens load themselves anew: some show more than the rows of a list. */
const REFRESH_EVENTS = {
  recent: 'REFRESH_RECENT_TAB',
  img: 'REFRESH_IMG_TAB',
  save: 'REFRESH_SAVE_TAB',
  myshare: 'REFRESH_SHARE_TAB',
} as const

/** The first page of the list on screen, anew and from its top. */
export async function refreshList(): Promise<void> {
  const { type } = parseListPath(getHashPath())
  if (type in REFRESH_EVENTS) {
    fileListBus.emit(REFRESH_EVENTS[type as keyof typeof REFRESH_EVENTS])
    return
  }
  dispatch.file.changeListFile({ selectedRowKeys: [] })
  fileListBus.emit('SET_SCROLL_TOP', 0)
  await dispatch.file.loadTableFiles()
  const { file } = store.getState()
  tellFailedReload(file[file.listType])
}

/** What the user sees of his drive and of himself. */
export function refreshCurrentView({ needRefreshList = true } = {}): void {
  void dispatch.user.updateAllInfo()
  if (needRefreshList) void refreshList()
}
