import { formatEventTime } from '#shared/formats/times.ts'
import { getReceivingFileFidList, type ReceivingFileRecord } from '#shared/notices/notification-payload.ts'
import type { DriveFile } from './drive-file.ts'
import { getFileInfoList } from './files.ts'

const SHOWN = 4

/** A file that the user has received. `isMissing`: the service has no such file any more. */
export interface ReceivedFileEntry extends DriveFile {
  readonly isMissing: boolean
  readonly deviceName: string
  readonly event_time: number
  readonly open_source: string
  readonly event_time_format: string
}

export const newestFirst = (records: readonly ReceivingFileRecord[]) =>
  records.toSorted((one, other) => (other.event_time ?? 0) - (one.event_time ?? 0))

/** Loads the first few received files. Returns an empty list if there are none, or if they can't be loaded. */
export async function fetchFidListData(
  records: readonly ReceivingFileRecord[],
): Promise<ReceivedFileEntry[]> {
  const fids = getReceivingFileFidList(records).slice(0, SHOWN)
  if (fids.length === 0) return []
  try {
    const { data } = await getFileInfoList({ fids: fids.join(',') })
    if (!data?.length) return []
    return fids.map(fid => {
      const record = records.find(({ fid_list }) => fid_list?.includes(fid))!
      const file = data.find(file => file.fid === fid)
      const event_time = record.event_time ?? 0
      return {
        ...file,
        fid,
        isMissing: !file,
        deviceName: record.device_info?.device_name ?? '',
        event_time,
        open_source: record.extra?.fromwhere ?? '',
        event_time_format: formatEventTime(event_time),
      }
    })
  } catch (error) {
    console.error('[notice] could not load the received files', error)
    return []
  }
}

const distinct = (texts: readonly (string | undefined)[]) => [...new Set(texts.filter(Boolean))]

export const deviceNames = (records: readonly ReceivingFileRecord[]) =>
  distinct(records.map(({ device_info }) => device_info?.device_name)).join('、')

export const openSources = (records: readonly ReceivingFileRecord[]) =>
  distinct(records.map(({ extra }) => extra?.fromwhere)).join(',')
