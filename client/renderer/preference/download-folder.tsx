import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { bridge } from '../foundation/bridge.ts'
import { safeFiles } from '../foundation/files.ts'
import { toast } from '../foundation/toast.ts'
import { FolderSetting } from './folder-setting.tsx'
import { changePreference, useSelector } from './store.ts'
import { useChecked } from './use-checked.ts'

export function DownloadFolder() {
  const { where, enable } = useSelector(state => state.preference.downloadPosition)
  const problem = useChecked(where, () => problemOf(where))

  async function browse() {
    const [error, answer] = await bridge.invoke('sys.showOpenDialog', {
      defaultPath: where,
      properties: ['openDirectory', 'createDirectory'],
    })
    const chosen = answer?.filePaths[0]
    if (error || !chosen || answer.canceled) return
    if (!(await safeFiles.probeWritable(chosen))[1]) {
      toast.error('该目录没有写入权限,')
      return
    }
    changePreference({ downloadPosition: { where: chosen } })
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
      onToggle={enable => changePreference({ downloadPosition: { enable } })}
    />
  )
}

async function problemOf(folder: string): Promise<string> {
  if (!folder || !(await safeFiles.pathExistsSafe(folder))) return '路径已被删除，请更改'
  return (await shell.files.canWrite(folder)) ? '' : '该目录没有写入权限，请更改'
}
