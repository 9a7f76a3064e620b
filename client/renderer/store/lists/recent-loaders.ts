import { DURATION_TAGS } from '#shared/navigation/recent.ts'
import type { DriveFile } from '../../api/drive-file.ts'
import { getSortedFileList } from '../../api/files.ts'
import {
  getNextRecordFiles,
  getRecentList,
  getSeriesDetail,
  getSeriesTagFiles,
  type RecentRecord,
  type SeriesTag,
} from '../../api/recent.ts'
import { type Loader, pageOf, readPage } from './list-pages.ts'
import { getFidFromPath, getRecentSubRequest } from './list-route.ts'
import { buildRecentRows, isRecentRow, keyOfRow } from './recent-rows.ts'
import { recentSettingsStore } from './recent-settings.ts'

/** Records are requested by time, so a further page can contain records that are already loaded. These are left out. */
export const loadRecentTab: Loader = async ({ filter, size }, _page, before) => {
  const last = before.findLast(isRecentRow)?.record.max_tm
  const reply = await getRecentList({
    item_size: size,
    ...Object.fromEntries(new URLSearchParams(filter)),
    // The service sorts records by `max_tm`, the time of their newest file. So the next page begins at the `max_tm` of
    // the last record.
    ...(last !== undefined && { max_tm: last + 1 }),
  })
  const known = new Set(before.map(keyOfRow))
  const rows = buildRecentRows(readPage<RecentRecord>({ data: reply.data }).rows).filter(
    ({ rowId }) => !known.has(rowId),
  )
  return { rows, total: before.length + rows.length, hasMore: rows.length > 0 }
}

/**
 * Returns the `place` of a list that was opened from another list: the id of a folder, "record/ID" for the files of an
 * action such as an upload, or "series/ID/TAG" for videos.
 */
export function subListPlace(path: string, tag = ''): string {
  const { subRequestType, lastPath } = getRecentSubRequest(path)
  if (subRequestType === 'folder') return getFidFromPath(path)
  return [subRequestType, lastPath, ...(subRequestType === 'series' ? [tag] : [])].join('/')
}

export const isFolderPlace = (place: string) => !place.includes('/')

/** The fourth part of a record's id is its time. */
function timeOfRecord(recordId: string): number {
  const time = Number.parseInt(recordId.split('-')[3] ?? '', 10)
  return Number.isNaN(time) ? Date.now() : time
}

export const ALL_TAGS = 'all'

/**
 * Returns the tabs above the videos of a series: one for all videos, and one for each tag. If the series has no tags,
 * the other tabs group the videos by length.
 */
function buildSeriesTagsMenu(tags: readonly SeriesTag[] = []) {
  const own = tags.map(({ name, tag_id }) => ({ name, key: tag_id }))
  const lengths = ['0-5分钟', '6-10分钟', '11-30分钟', '31-60分钟', '1小时以上']
  const others = lengths.map((name, index) => ({ name, key: `durationTag_${index + 1}` }))
  return [{ name: '全部', key: ALL_TAGS }, ...(own.length > 0 ? own : others)]
}

const loadRecord = async (recordId: string, before: readonly DriveFile[], file_size: number) => {
  const { files, total } = await getNextRecordFiles(
    {
      ...recentSettingsStore.getRecentQuery(),
      record_id: recordId,
      file_size,
      max_tm: timeOfRecord(recordId) + 1,
      scene: 'homepage',
    },
    before,
  )
  return { rows: files, total, hasMore: before.length + files.length < total }
}

export const loadRecentSubFiles: Loader = async (question, page, before) => {
  const { fid = '0', size } = question
  if (isFolderPlace(fid)) {
    return readPage(await getSortedFileList({ parentDirFid: fid, ...pageOf(question, page) }))
  }
  const [kind, id = '', tag = ''] = fid.split('/')
  if (kind === 'record') return loadRecord(id, before, size)

  const sort = question.sort.at(-1)
  const lengths = Object.hasOwn(DURATION_TAGS, tag) ? DURATION_TAGS[tag] : undefined
  if (tag && !lengths) return readPage(await getSeriesTagFiles({ tag_id: tag, page, size, sort }))
  const reply = await getSeriesDetail({
    series_id: id,
    page,
    size,
    sort,
    min_duration: lengths?.min,
    max_duration: lengths?.max,
  })
  return { ...readPage(reply), tagsMenu: buildSeriesTagsMenu(reply.data.tags) }
}
