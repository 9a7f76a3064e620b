import { useEffect, useRef } from 'react'
import { BackupTypeConfig, BackupTypeLabel, type EBackupType } from '#shared/backup/kinds.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { disableBackup } from '../../../backups/requests.ts'
import { getIconPicture } from '../../../icons/pictures.ts'
import { FROM_WINDOW } from './from-window.ts'

interface RemoveBackupDialogProps {
  readonly type: EBackupType
  readonly onClose: () => void
}

export function RemoveBackupDialog({ type, onClose }: RemoveBackupDialogProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  useEffect(() => {
    dialog.current?.showModal()
    appQuenta.exposure('cancel_update_display', { c: 'display', d: 'cancel_update' })
  }, [])
  function cancel() {
    appQuenta.click('confirm_cancel', { c: 'cancel', d: 'confirm' })
    onClose()
  }
  function confirm() {
    appQuenta.click('confirm_del', { c: 'del', d: 'confirm' })
    void disableBackup(type, FROM_WINDOW)
    onClose()
  }
  return (
    <dialog ref={dialog} className="backup-remove" onCancel={cancel}>
      <h2>即将移除{BackupTypeLabel[type]}自动备份</h2>
      <div className="backup-remove-body">
        <img src={getIconPicture(BackupTypeConfig[type].fileIcon)} alt="" />
        <div>
          <p className="backup-remove-warning">关闭自动备份将无法自动保存您的数据</p>
          <p>已备份的文件依旧会保存在Vemlo网盘，不会被删除</p>
        </div>
      </div>
      <div className="backup-remove-buttons">
        <button type="button" onClick={cancel}>
          取消
        </button>
        <button type="button" onClick={cancel}>
          更改备份设置
        </button>
        <button type="button" className="danger" onClick={confirm}>
          确认关闭
        </button>
      </div>
    </dialog>
  )
}
