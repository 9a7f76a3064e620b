import { Button } from 'antd'
import { useEffect } from 'react'
import { BackupTypeConfig, BackupTypeLabel, type EBackupType } from '#shared/backup/kinds.ts'
import { backupModal } from '#shared/backup/trackers.ts'
import type { DialogProps } from '../../../modals/dialog.ts'
import { CommonModal } from '../../../modals/frames.tsx'
import { locateCloudFile } from '../../../store/cloud-location.ts'
import { useSelector } from '../../../store/index.ts'
import { useFramePart } from '../../frame-parts.ts'
import { openBackupSettings } from '../open-settings.ts'
import './dialogs.css'
import { KindIcon } from './kind-icon.tsx'

const NAMES: Readonly<Record<EBackupType, string>> = { ...BackupTypeLabel, specify: '指定文件' }

interface ResultProps {
  readonly type: EBackupType
  readonly result: 'success' | 'fail'
  readonly visible: boolean
  readonly close: () => void
}

function useReports({ type, result, visible, close }: ResultProps) {
  const about = { backup_type: type, open_backup_result: result }
  useEffect(() => {
    if (visible) backupModal.backupPopExposure({ backup_type: type, open_backup_result: result })
  }, [visible, type, result])
  return {
    leave() {
      backupModal.backupPopClick({ ...about, btn_type: 0 })
      close()
    },
    set() {
      openBackupSettings(type)
      backupModal.backupPopClick({ ...about, btn_type: 1 })
    },
  }
}

interface SuccessProps extends DialogProps {
  readonly data: { readonly openType: EBackupType; readonly name: string; readonly id?: string | undefined }
}

export function BackupSniffingSuccessResult({
  data: { openType: type, name, id },
  visible,
  close,
}: SuccessProps) {
  const task = useSelector(state => state.backupTask.tasks.find(task => task.id === id))
  const canSet = useFramePart('openSettings') !== undefined
  const { leave, set } = useReports({ type, result: 'success', visible, close })
  return (
    <CommonModal
      visible={visible}
      title="备份开启成功"
      width={560}
      wrapClassName="backup-dialog backup-sniffing-success"
      destroyOnHidden
      onCancel={leave}
      footer={
        <>
          {canSet && (
            <Button className="setting-btn" onClick={set}>
              去设置
            </Button>
          )}
          <Button type="primary" className="close-btn" onClick={leave}>
            知道了
          </Button>
        </>
      }
    >
      <KindIcon type={type} badge="success" />
      <div className="text-wrap">
        <div className="text">已成功开启{NAMES[type]}备份</div>
        <div className="path-name">
          备份至:{' '}
          <button
            type="button"
            onClick={() => {
              leave()
              if (task) void locateCloudFile(task)
            }}
          >
            {BackupTypeConfig[type].dirName ?? name}
          </button>
        </div>
      </div>
    </CommonModal>
  )
}

interface FailProps extends DialogProps {
  readonly clientType: EBackupType
}

export function BackupSniffingFailResult({ clientType: type, visible, close }: FailProps) {
  const canSet = useFramePart('openSettings') !== undefined
  const { leave, set } = useReports({ type, result: 'fail', visible, close })
  return (
    <CommonModal
      visible={visible}
      title="备份开启失败"
      width={560}
      wrapClassName="backup-dialog backup-sniffing-fail"
      destroyOnHidden
      onCancel={leave}
      footer={
        <>
          {canSet && navigator.onLine && (
            <Button className="setting-btn" onClick={set}>
              去设置
            </Button>
          )}
          <Button type="primary" className="close-btn" onClick={leave}>
            知道了
          </Button>
        </>
      }
    >
      <KindIcon type={type} badge="warning" />
      <div className="fail-backup-text1">{navigator.onLine ? failureText(type) : '网络异常，请稍后重试'}</div>
    </CommonModal>
  )
}

function failureText(type: EBackupType): string {
  const name = NAMES[type]
  return type === 'weixin' || type === 'qq'
    ? `未安装${name}或${name}本地缓存目录读取失败\n请先安装${name}或手动设置备份目录开启备份`
    : `${name}本地缓存目录读取失败\n请先手动设置备份目录开启备份`
}
