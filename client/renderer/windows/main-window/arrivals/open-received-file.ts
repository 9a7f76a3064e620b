import type { DriveFile } from '../../../api/drive-file.ts'
import { dispatch } from '../../../store/index.ts'
import { openCloudDir } from '../../../store/lists/cloud-location.ts'
import { isFolder } from '../../../store/lists/file-rules.ts'

/**
 * Opens a received folder in the drive, and any other file in its viewer. If the file has been deleted meanwhile, shows
 * a message instead.
 */
export async function openReceivedFile(
  record: DriveFile,
  list: readonly DriveFile[],
  fileListSource: string,
): Promise<void> {
  if (isFolder(record)) await openCloudDir([{ dirFid: record.fid, dirName: record.file_name ?? '' }])
  else await dispatch.preview.openWithFid({ fid: record.fid, list, fileListSource })
}
