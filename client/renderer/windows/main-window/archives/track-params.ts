import { getFileExt } from '#shared/file-types/extensions.ts'
import { formatSize } from '#shared/formats/numbers.ts'
import type { DriveFile } from '../../../api/drive-file.ts'
import { store } from '../../../store/index.ts'

/** The fields that describe an archive in analytics. */
export function unzipTrackParams({ file_source = '', fid, file_name, size = 0 }: DriveFile) {
  return {
    file_source,
    file_id: fid,
    archive_type: getFileExt(file_name),
    archive_size: formatSize(size),
    user_type: store.getState().user.memberInfo?.member_type ?? '',
  }
}
