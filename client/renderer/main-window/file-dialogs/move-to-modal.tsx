import { CustomMonitor, EDriveErrorCode } from '#shared/enumeration.ts'
import { getErrTextInMessage } from '#shared/errors/error-text.ts'
import { rendererTracker } from '#shared/tracking/index.ts'
import { toast } from '../../foundation/toast.ts'
import type { DialogProps } from '../../modals/dialog.ts'
import { dispatch } from '../../store/index.ts'
import { PathSelectorModal } from './path-selector-modal.tsx'

export interface MoveToRequest {
  readonly fids: readonly string[]
  readonly modalTitle?: string
  readonly onSuccess?: () => void
}

/** Moves files into a folder that the user picks. A refusal leaves the choice on screen. */
export function MoveToModal({
  visible,
  close,
  fids,
  modalTitle = '移动到...',
  onSuccess,
}: DialogProps & MoveToRequest) {
  async function move(targetFid: string): Promise<boolean> {
    const monitor = rendererTracker.Monitor(CustomMonitor.mainMove)
    try {
      await dispatch.file.move({ fids, targetFid })
    } catch (error: any) {
      toast.error(textOf(error))
      monitor.fail({ msg: '移动失败', c1: error?.code ?? '' })
      return false
    }
    onSuccess?.()
    toast.success('移动成功')
    monitor.success({ msg: '移动成功' })
    return true
  }

  return (
    <PathSelectorModal
      visible={visible}
      close={close}
      modalTitle={modalTitle}
      hideFids={fids}
      onAsyncConfirm={({ fid }) => move(fid)}
      onCancel={() => {
        rendererTracker.Monitor(CustomMonitor.mainMove, { withStart: true }).success({ msg: '移动成功' })
      }}
    />
  )
}

function textOf(error: any): string {
  if (error?.code === EDriveErrorCode.MOVE_FILE_FAIL) {
    return getErrTextInMessage('移动失败，请稍后重试', error.message)
  }
  return error?.code === EDriveErrorCode.MOVE_FILE_UNIVERSITY_FAIL ? '该文件夹暂不支持移动' : '操作失败'
}
