import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { safeFiles } from '../../foundation/files.ts'
import { isFolderForDownloads, pickDownloadFolder } from '../../foundation/local-pick.ts'
import { FolderSetting } from './folder-setting.tsx'
import { updateUserPreference, useSelector } from './store.ts'
import { useChecked } from './use-checked.ts'

export function DownloadFolder() {
  const { where, enable } = useSelector(state => state.preference.downloadPosition)
  const problem = useChecked(where, () => problemOf(where))

  async function browse() {
    const chosen = await pickDownloadFolder(where)
    if (!chosen) return
    updateUserPreference({ downloadPosition: { where: chosen } })
    appQuenta.click('sepup_unction_download', { c: 'function', d: 'sepup' })
  }

  return (
    <FolderSetting
      path={where}
      problem={problem}
      label="默认此路径为下载路径"
      checked={enable}
      way="down"
      onBrowse={() => void browse()}
      onToggle={enable => updateUserPreference({ downloadPosition: { enable } })}
    />
  )
}

async function problemOf(folder: string): Promise<string> {
  if (!(await isFolderForDownloads(folder))) return '路径已被删除，请更改'
  const isWritable = (await shell.files.canWrite(folder)) || !(await safeFiles.pathExistsSafe(folder))
  return isWritable ? '' : '该目录没有写入权限，请更改'
}
