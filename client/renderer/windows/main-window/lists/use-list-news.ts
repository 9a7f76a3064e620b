import { useEffect } from 'react'
import { EListType } from '#shared/navigation/lists.ts'
import { fileListBus } from '../../../store/buses.ts'
import { dispatch, store } from '../../../store/index.ts'
import { isFolderList } from '../../../store/lists/file-model-state.ts'
import { isFolderPlace } from '../../../store/lists/recent-loaders.ts'
import type { ListControl } from './list-control.ts'

/** Lists that show files from all folders. Every upload can change them. */
const ACROSS_FOLDERS: readonly string[] = [
  EListType.RECENT,
  EListType.IMG,
  EListType.VIDEO,
  EListType.DOC,
  EListType.MUSIC,
  EListType.BT,
]

/**
 * Refreshes the open list when something may have changed: after uploads, when another part of the window asks for it,
 * and when the user comes back to the window.
 */
export function useListNews(control: ListControl): void {
  useEffect(() => {
    const { place, description } = control
    const { listType } = description
    const isFolder = isFolderList(listType) && isFolderPlace(place)
    const refresh = () => void dispatch.file.silentRefreshList({ listType, fid: place })
    const ends = [
      fileListBus.listen('SET_SCROLL_TOP', top => top === 0 && control.reveal(0)),
      fileListBus.listen('REFRESH_TABLEALL_TAB', () => listType === EListType.ALL && control.refresh()),
      fileListBus.listen('REFRESH_SAVE_TAB', () => listType === EListType.SAVE && control.refresh()),
      fileListBus.listen('REFRESH_RECENT_TAB', () => listType === EListType.RECENT && control.refresh()),
      fileListBus.listen('REFRESH_IMG_TAB', () => listType === EListType.IMG && control.refresh()),
      fileListBus.listen('UPLOAD_SUCCESS', uploads => {
        const isHere = isFolder && uploads.some(({ dirFid }) => dirFid === place)
        if (isHere || ACROSS_FOLDERS.includes(listType)) refresh()
      }),
    ]
    // Check for changes, since the user may have changed the folder on another device meanwhile.
    const look = () => {
      if (listType === EListType.RECENT && document.visibilityState === 'visible') refresh()
      if (!isFolder || document.visibilityState !== 'visible' || store.getState().file.refreshing) return
      void dispatch.file.pollLoadSoures({ isPoll: true, listType, fid: place })
    }
    addEventListener('focus', look)
    // Refresh when the network is back, since the window has missed all changes until then.
    addEventListener('online', refresh)
    document.addEventListener('visibilitychange', look)
    return () => {
      for (const end of ends) end()
      removeEventListener('focus', look)
      removeEventListener('online', refresh)
      document.removeEventListener('visibilitychange', look)
    }
  }, [control])
}
