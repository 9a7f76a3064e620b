import type { SniffedRow } from '#shared/backup/sniffed.ts'
import { bridge } from '../../../../foundation/bridge.ts'
import { safeFiles } from '../../../../foundation/files.ts'
import { toast } from '../../../../foundation/toast.ts'
import { dispatch } from '../../../../store/index.ts'
import { locateCloudFile } from '../../../../store/lists/cloud-location.ts'

interface Opening {
  readonly root: string | undefined
  readonly button: string
  readonly report: (name: string) => void
  readonly close: () => void
}

/**
 * If the file was already backed up, opens its copy in the drive. Otherwise opens the file on this computer, with the
 * program that the system uses for such files.
 */
export async function openSniffed(row: SniffedRow, { root, button, report, close }: Opening): Promise<void> {
  const { readable, relativePath, status, fid, isFile } = row
  if (status === 'finish' && fid) {
    report('file_cloud_open')
    if (isFile) await dispatch.preview.openWithFid({ fid, fileListSource: 'backup_sniffer' })
    else {
      close()
      await locateCloudFile({ fid })
    }
    return
  }
  report(button)
  const path = `${root}/${relativePath}`
  if (!readable) toast.error('文件路径没有权限，无法打开')
  else if (!root) toast.error('文件路径不存在，无法打开')
  else if (!(await safeFiles.pathExistsSafe(path))) toast.error('文件已经被删除')
  else await bridge.invoke('sys.openPath', path).catch(() => toast.error('本地文件打开失败'))
}
